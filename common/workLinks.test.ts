import { expect, test } from "vitest";
import { parseWorkDeepLink, WORK_ROUTE, workDeepLink, workRouteFor } from "./workLinks.ts";

test("a link leads back to the ids it was made of", () => {
  const ref = { projectId: "p1", workItemId: "item:7", runId: "r-9" };
  const link = workDeepLink(ref);
  expect(link).toBe("corvane://work/p1/item%3A7/runs/r-9");
  expect(parseWorkDeepLink(link)).toEqual(ref);
  expect(workRouteFor(ref)).toBe("projects/p1/work/item:7/runs/r-9");
  expect(workRouteFor(ref)).toMatch(WORK_ROUTE);
});

test.each([
  { projectId: "..", workItemId: "w1" },
  { projectId: "p1", workItemId: "w1", runId: "" },
])("no link names %o", (ref) => expect(workDeepLink(ref)).toBeUndefined());

test.each([
  "corvane://work/p1/w1/",
  "corvane://work/p1/w1/runs/",
  "corvane://work/p1/w1/runs/r1/more",
  "corvane://work/p1/w1?x=1",
  "corvane://work/p1/w1#x",
  "corvane://WORK/p1/w1",
  "corvane://work/p1/w1%2",
  "corvane://work/p1/a%2Fb",
  "corvane://work/p1/a%20b",
  "corvane://work/%2E%2E/w1",
  `corvane://work/p1/${"%61".repeat(194)}`,
  7,
])("refuses %s", (link) => expect(parseWorkDeepLink(link)).toBeUndefined());
