/*
 * Runs the three validators of team vault records on plain objects, first with input they accept
 * and then with a table of input they refuse, and compares the result or the exact message.
 */
import { expect, test } from "vitest";
import {
  validateMemberKeyWrap,
  validateTeamVaultCreate,
  validateTeamVaultInvite,
} from "./team-vault-policy.ts";

/**
 * `historyMode` is given here because a key wrap, unlike a creation, has no default for it.
 */
const wrap = { memberId: "m", fingerprint: "f", wrappedKey: "w", historyMode: "full" };

test("what is left out gets its default", () => {
  expect(validateTeamVaultCreate({ name: "n".repeat(120) })).toMatchObject({ historyMode: "from-now" });
  expect(validateTeamVaultInvite({ target: "@anna" })).toEqual({
    mode: "handle",
    target: "@anna",
    role: "member",
  });
  expect(validateMemberKeyWrap(wrap)).toEqual(wrap);
});

// Two rows hold two faults each and so fix the order of the checks: a name of 121 characters is
// reported before the history mode "x", while a key wrap reports its missing history mode before
// its empty `memberId`.
test.each<[(input: unknown) => unknown, unknown, string]>([
  [validateTeamVaultCreate, [], "team vault must be an object"],
  [validateTeamVaultCreate, { name: "n", kind: "team" }, "unknown team vault field: kind"],
  [validateTeamVaultCreate, { name: "n".repeat(121), historyMode: "x" }, "name must be a bounded string"],
  [validateTeamVaultCreate, { name: "n", historyMode: null }, "unsupported history mode"],
  [validateTeamVaultInvite, null, "invite must be an object"],
  [validateTeamVaultInvite, { mode: "mail" }, "unsupported invite mode"],
  [validateTeamVaultInvite, { target: "" }, "target must be a bounded string"],
  [
    validateTeamVaultInvite,
    { target: "t", role: "owner" },
    "invite role must be member, viewer, admin, or owner is not allowed",
  ],
  [validateMemberKeyWrap, { ...wrap, historyMode: undefined, memberId: "" }, "unsupported history mode"],
  [validateMemberKeyWrap, { ...wrap, wrappedKey: "w".repeat(4097) }, "wrappedKey must be a bounded string"],
])("%o refuses %j", (check, input, message) => {
  expect(() => check(input)).toThrow(new Error(message));
});
