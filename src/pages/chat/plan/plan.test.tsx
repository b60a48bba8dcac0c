/*
 * Checks the plan feature from the words of a step up to the clicks and keys of a user. The table
 * tests the classifier alone; the other tests render the real view and hook through `showPlan`,
 * with a fake runner that records what it ran. They compare that record with the states read from
 * the rows, so a step that is shown as done without having run would be noticed.
 */
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { classifyStepSideEffect } from "./approval.ts";
import PlanStepsView from "./PlanStepsView.tsx";

// The first row matches two families, and "write" wins by its place in the list. "Rewrite" and
// "http_get" match nothing, because the patterns want whole words and an underscore counts as part
// of a word.
test.each([
  ["Save the report and email it", [], "write"],
  ["Rewrite the readme", [], "unknown"],
  ["Notify the team of the list", [], "network-call"],
  ["List open tickets", [], "idempotent-read"],
  ["Summarise results", ["http_get"], "unknown"],
  ["Summarise results", ["http"], "network-call"],
])("%j with the tools %j is %s", (text, tools, sideEffect) => {
  expect(classifyStepSideEffect({ text, tools })).toBe(sideEffect);
});

/**
 * The textarea stands in for the composer, so that a test can put the focus outside the card.
 */
function showPlan(steps: string[]) {
  const ran: string[] = [];
  render(
    <>
      <textarea aria-label="Message" />
      <PlanStepsView
        steps={steps}
        onRunSteps={async ({ text }) => {
          if (text.includes("broken")) throw new Error("No such file");
          ran.push(text);
          return "fine";
        }}
      />
    </>,
  );
  const user = userEvent.setup();
  const press = async (name: string) => user.click(await screen.findByRole("button", { name }));
  // Takes the state from the button's label: "Step 2: skipped" gives "skipped".
  const states = () =>
    screen.getAllByRole("button", { name: /^Step/ }).map(({ ariaLabel }) => ariaLabel?.split(": ")[1]);
  return { ran, user, press, states };
}

test("a run asks before risky steps, skips a rejected one and ends at a failure", async () => {
  const { ran, press, states } = showPlan([
    "Read it",
    "Email it",
    "Save a",
    "Save b",
    "Read broken",
    "Read more",
  ]);
  await press("Run all");
  await screen.findByRole("group", { name: "Approve this network call?" });
  await press("Reject");
  await press("Approve all writes");
  // The approval given at "Save a" also covers "Save b". "Read broken" throws, so "Read more" is
  // skipped without being tried.
  await expect.poll(states).toEqual(["done", "skipped", "done", "done", "failed", "skipped"]);
  expect(ran).toEqual(["Read it", "Save a", "Save b"]);
});

test("Enter approves only on the approval itself", async () => {
  const { ran, user, press } = showPlan(["Delete a", "Delete b"]);
  await press("Run all");
  await screen.findByText("Approve this write?");
  await user.type(screen.getByLabelText("Message"), "{Enter}");
  screen.getByRole("button", { name: "Reject" }).focus();
  await user.keyboard("{Enter}");
  // A step already counts as running while it waits for approval, hence the empty record on the
  // next line.
  await screen.findByRole("button", { name: "Step 2: running" });
  expect(ran).toEqual([]);
  await user.keyboard("{Enter}");
  await expect.poll(() => ran).toEqual(["Delete b"]);
});
