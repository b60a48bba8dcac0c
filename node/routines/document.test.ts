import { expect, test } from "vitest";
import { parseRoutine, type RoutineDocument, writeRoutine } from "./document.ts";
import type { RoutineInput } from "./inputs.ts";

/** The compiler asks for each kind here, as for each field below. */
const INPUTS = {
  memory: { type: "memory", query: "geese", maxItems: 2 },
  search: { type: "search", query: "swans", maxItems: 3 },
  web: { type: "web", url: "https://farm.example/", maxItems: 4 },
  rss: { type: "rss", url: "https://farm.example/feed", maxItems: 5 },
  spending: { type: "spending", days: 30, maxItems: 6 },
} satisfies { [Kind in RoutineInput["type"]]: RoutineInput & { type: Kind } };

test("a routine whose text was not kept is written with all that it says", () => {
  const routine: Required<RoutineDocument> = {
    dwpId: "@me/geese",
    name: "Geese",
    description: "Where they are",
    prompt: "Count them.",
    schedule: "0 9 * * 1",
    timezone: "Europe/Vienna",
    budgetCentsPerRun: 7,
    maxWallSeconds: 60,
    jitterMinutes: 5,
    inputs: Object.values(INPUTS),
    deliveries: ["email", "webhook"],
    webhookUrl: "https://farm.example/hook",
    quietHours: "22:00-07:00",
    subject: "The count",
  };
  expect(parseRoutine(writeRoutine(routine))).toEqual(routine);
});

const HEAD = 'meta: {kind: routine, id: "@me/geese"}\nprompt: Count them.\n';
test.each([
  ["lists within lists", `x: ${"[".repeat(100_000)}`, "nested too deeply"],
  ["lists below lists", `x:\n${"- ".repeat(50_000)}`, "nested too deeply"],
  ["many values", "- 1\n".repeat(50_000), "too many values"],
  ["unknown escapes", `x: "${"\\q".repeat(90_000)}"`, "unknown escapes"],
  ["a key that stands twice", "prompt: Shoot them.", "must be unique at line 3, column 1"],
])("%s are refused before they hold anybody up", (_, yaml, reason) => {
  expect(() => parseRoutine(HEAD + yaml)).toThrow(reason);
});
