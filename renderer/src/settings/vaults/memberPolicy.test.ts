/*
 * Checks the policy rules as plain functions, without rendering a form. A table pairs forms with
 * the exact sentence expected, and two further tests follow a policy through its conversion and
 * its description. The helper starts from a form that passes, so a row names only what it changes.
 * The row with a wrong role also has a window without days, which pins that the role is checked
 * first.
 */
import { expect, test } from "vitest";
import {
  describeMemberPolicy,
  type MemberPolicyForm,
  policyForm,
  toMemberPolicy,
  validateMemberPolicy,
} from "./memberPolicy.ts";

const window = { days: [1], start: "09:00", end: "17:00" };
const form = (fields: Partial<MemberPolicyForm> = {}): MemberPolicyForm => ({
  ...{ role: "read", expiresAt: "", accessWindows: [] },
  ...fields,
});

// The time rows mark the borders: 23:59 is the latest end that passes, 24:00 does not match the
// pattern, and an end equal to the start is refused.
test.each([
  [form(), ""],
  [form({ accessWindows: [{ ...window, end: "23:59" }] }), ""],
  [
    form({ role: "owner" as "read", accessWindows: [{ ...window, days: [] }] }),
    "Choose what this person can do.",
  ],
  [form({ expiresAt: "soon" }), "The end date is not a valid date and time."],
  [form({ accessWindows: Array(8).fill(window) }), "At most seven access windows fit."],
  [form({ accessWindows: [{ ...window, days: [] }] }), "Each access window needs at least one day."],
  [
    form({ accessWindows: [{ ...window, start: "9:00" }] }),
    "Window times are hours and minutes, such as 09:00.",
  ],
  [
    form({ accessWindows: [{ ...window, end: "24:00" }] }),
    "Window times are hours and minutes, such as 09:00.",
  ],
  [
    form({ accessWindows: [{ ...window, end: "09:00" }] }),
    "A window must end later in the day than it starts.",
  ],
])("%j: %s", (given, problem) => {
  expect(validateMemberPolicy(given)).toBe(problem);
});

test("an end that is not touched stays the same instant, wherever the user is", () => {
  const expiresAt = "2027-03-01T17:00:00.000Z";
  const edited = policyForm({ role: "share", expiresAt, accessWindows: [] });
  // The form holds local time without a zone. At one hour ahead of UTC, 17:00Z is edited as 18:00
  // and read back as 17:00Z. Seconds are cut off, so the sample needs a whole minute.
  expect(new Date(edited.expiresAt).toISOString()).toBe(expiresAt);
  // The empty list of windows is left out of the result.
  expect(toMemberPolicy(edited, "jonas")).toEqual({ memberId: "jonas", role: "share", expiresAt });
});

test("tells a policy in one line", () => {
  expect(describeMemberPolicy({ role: "read", accessWindows: [{ ...window, days: [1, 2] }] })).toBe(
    "Can search this container, open Monday, Tuesday 09:00 to 17:00 (Coordinated Universal Time)",
  );
});
