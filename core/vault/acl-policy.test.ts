/*
 * Pins down the verdicts of `evaluateAclPolicy`, the moment from which `requiresKeyRewrap` asks
 * for a new key, and the messages of `validateAclPolicy`. The rows are built from one minimal
 * valid policy with single fields replaced, so each shows the effect of its own change. Several
 * sit right at a limit, such as an instant and the millisecond before it.
 */
import { expect, test } from "vitest";
import { evaluateAclPolicy, requiresKeyRewrap, validateAclPolicy } from "./acl-policy.ts";
import type { AclAction, AclPolicy } from "./types.ts";

/**
 * Midnight UTC at the start of a Tuesday, which is day 2 in `office`.
 */
const END = "2026-09-01T00:00:00.000Z";
const office = { days: [2], start: "09:00", end: "17:00" };
const member = (rest: Partial<AclPolicy> = {}): AclPolicy => ({ memberId: "m", role: "read", ...rest });

// Some rows also fix the order of the checks. A reader who wants to contribute at the end of
// access gets `expired`, not `insufficient_role`, and an unknown action is reported ahead of the
// unreadable time beside it. In the row with an offset, 02:00 at +02:00 is the same instant as
// `END`.
test.each<[string, AclPolicy, string, string | number, string]>([
  ["reads", member(), "read", END, "allowed"],
  ["may not write", member(), "contribute", END, "insufficient_role"],
  ["shares", member({ role: "share" }), "share", END, "allowed"],
  ["has ended at the very instant", member({ expiresAt: END }), "contribute", END, "expired"],
  ["still reads a millisecond earlier", member({ expiresAt: END }), "read", Date.parse(END) - 1, "allowed"],
  ["end with an offset", member({ expiresAt: "2026-09-01T02:00:00+02:00" }), "read", END, "expired"],
  ["Tuesday morning", member({ accessWindows: [office] }), "read", "2026-09-01T10:00:00Z", "allowed"],
  ["last second", member({ accessWindows: [office] }), "read", "2026-09-01T16:59:59Z", "allowed"],
  [
    "end of the window",
    member({ accessWindows: [office] }),
    "read",
    "2026-09-01T17:00:00Z",
    "outside_access_window",
  ],
  ["Monday", member({ accessWindows: [office] }), "read", "2026-08-31T10:00:00Z", "outside_access_window"],
  ["no windows", member({ accessWindows: [] }), "read", "2026-08-31T10:00:00Z", "allowed"],
  ["unknown action", member({ expiresAt: END }), "delete", "never", "unsupported_action"],
  ["no time", member(), "read", "never", "invalid_time"],
])("%s", (_, policy, action, at, reason) => {
  // The cast lets a row pass an action that the type forbids, as a caller with unchecked input
  // could.
  expect(evaluateAclPolicy(policy, { action: action as AclAction, at })).toEqual({
    allowed: reason === "allowed",
    reason,
  });
});

// Both functions must agree on the instant of expiry: access is refused and the key is due for a
// change at the same millisecond.
test("a key must change from the end of access on", () => {
  expect(requiresKeyRewrap(member({ expiresAt: END }), END)).toBe(true);
  expect(requiresKeyRewrap(member({ expiresAt: END }), Date.parse(END) - 1)).toBe(false);
  expect(requiresKeyRewrap(member({ expiresAt: null }), END)).toBe(false);
});

// The role "constructor" guards against looking roles up as object properties, where inherited
// names would be found. "9:00" is short enough to pass the length check and fails on the pattern,
// while an end of "09:00" equals the start and leaves an empty window.
test.each<[unknown, string]>([
  [[], "policy must be an object"],
  [{ ...member(), extra: 1 }, "unknown policy field: extra"],
  [member({ memberId: "m".repeat(129) }), "memberId must be bounded"],
  [member({ role: "owner" as "read" }), "unsupported role"],
  [member({ role: "constructor" as "read" }), "unsupported role"],
  [member({ expiresAt: "" }), "expiresAt must be bounded"],
  [member({ expiresAt: "2026-09-01T00:00:00" }), "expiresAt must be an ISO timestamp"],
  [{ ...member(), accessWindows: null }, "accessWindows must contain at most 7 windows"],
  [member({ accessWindows: Array(8).fill(office) }), "accessWindows must contain at most 7 windows"],
  [member({ accessWindows: [{ ...office, zone: 1 } as never] }), "unknown access window field: zone"],
  [member({ accessWindows: [{ ...office, days: [] }] }), "access window days are invalid"],
  [member({ accessWindows: [{ ...office, days: [7] }] }), "access window days are invalid"],
  [member({ accessWindows: [{ ...office, days: [1, 1] }] }), "access window days must be unique"],
  [member({ accessWindows: [{ ...office, start: "9:00" }] }), "access window start must be HH:MM"],
  [member({ accessWindows: [{ ...office, end: "24:00" }] }), "access window end must be HH:MM"],
  [member({ accessWindows: [{ ...office, end: "09:00" }] }), "access window must not cross midnight"],
])("refuses %j", (policy, message) => {
  // An Error object makes `toThrow` compare the whole message, where a string would match any part
  // of it.
  expect(() => validateAclPolicy(policy)).toThrow(new Error(message));
});
