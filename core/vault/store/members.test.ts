/*
 * Checks who can open a shared vault as devices and members are added, restricted, expired and
 * removed. Three test devices take part: one owns the vault, and the others receive it as
 * serialized text through `carryOver`, so a change made by the owner reaches them only when it is
 * carried over again. Expectations compare the parsed vault file, the answers of the store and the
 * emitted events. Time comes from one shared variable that the tests move by hand, and every test
 * starts from a fresh vault with one conversation.
 */
import { afterEach, beforeEach, describe, expect, test } from "vitest";
import { conversation, createTestDevice, removeTestDevice, type TestDevice } from "../testing/testDevice.ts";
import type { AclPolicy, VaultEnvelope, VaultErrorCode } from "../types.ts";

const START = Date.parse("2026-09-01T10:00:00Z");
/**
 * The three clocks read this variable at each call, so one assignment moves time for all devices
 * at once.
 */
let now = START;
/**
 * Relative to the moved clock, not to `START`: after `now += 1000`, `iso(0)` is one second past
 * the start.
 */
const iso = (offset: number) => new Date(now + offset).toISOString();
/**
 * The message is compared only when one is given; otherwise the name and the code decide.
 */
const refused = (code: VaultErrorCode, message?: string) =>
  expect.objectContaining({ name: "VaultError", code, ...(message && { message }) });

/**
 * `mine` creates the vault, `second` joins as another device of the same member, and `guest`
 * belongs to the invited member.
 */
let mine: TestDevice;
let second: TestDevice;
let guest: TestDevice;
let vaultId: string;

beforeEach(async () => {
  now = START;
  [mine, second, guest] = ["mine", "second", "guest"].map((deviceLabel) =>
    createTestDevice({ deviceLabel, clock: () => now }),
  ) as [TestDevice, TestDevice, TestDevice];
  ({ vaultId } = await mine.store.createVault({ name: "Shared" }));
  await mine.store.addBundle(vaultId, conversation("old"));
  // Creating and filling the vault emits events too; without this the exact event lists below
  // would not match.
  mine.events.length = 0;
});
afterEach(() => [mine, second, guest].forEach(removeTestDevice));

/**
 * Parses the file anew at each call, so a result kept in a variable stays a snapshot from before
 * later changes.
 */
const envelope = (device = mine): VaultEnvelope => JSON.parse(device.file(vaultId));
const recipients = () => envelope().wrappedKeys.map(({ recipientId }) => recipientId);
const idOf = async (device: TestDevice) => (await device.store.getDevice()).deviceId;
const invite = async (policy: Partial<AclPolicy> = {}) =>
  mine.store.inviteMember(vaultId, {
    memberId: "anna",
    role: "read",
    ...policy,
    holder: await guest.asHolder(),
  });
const carryOver = (device: TestDevice) => device.store.importEnvelope(mine.store.serialize(vaultId));

describe("devices", () => {
  test("join the member who adds them, and lose the key when they are removed", async () => {
    await mine.store.addHolder(vaultId, await second.asHolder());
    await expect(mine.store.addHolder(vaultId, await second.asHolder())).rejects.toEqual(
      refused("ALREADY_A_HOLDER"),
    );
    const joined = envelope();
    // Adding a device keeps the epoch at 1 and raises only `metaRev`; the refused second attempt
    // did not raise it to 2.
    expect([joined.epoch, joined.metaRev]).toEqual([1, 1]);
    expect((await mine.store.getHolders(vaultId)).map(({ label, memberId }) => [label, memberId])).toEqual([
      ["mine", await idOf(mine)],
      ["second", await idOf(mine)],
    ]);
    await carryOver(second);
    expect(await second.titles(vaultId)).toEqual(["old"]);

    await expect(mine.store.removeHolder(vaultId, await idOf(mine))).rejects.toEqual(
      refused("CANNOT_REMOVE_SELF", "A device cannot revoke itself."),
    );
    await expect(mine.store.removeHolder(vaultId, "nobody")).rejects.toEqual(
      refused("NOT_A_KEY_HOLDER", "That device does not hold a key for this vault."),
    );
    await mine.store.removeHolder(vaultId, await idOf(second));
    const rotated = envelope();
    // Removal starts a new epoch, 1 to 2, and `metaRev` counts from 0 again. The entry below keeps
    // its id but gets another ciphertext.
    expect([rotated.epoch, rotated.metaRev, recipients()]).toEqual([2, 0, [await idOf(mine)]]);
    expect(rotated.bundles[0]?.id).toBe(joined.bundles[0]?.id);
    expect(rotated.bundles[0]?.ciphertext).not.toBe(joined.bundles[0]?.ciphertext);
    expect(await mine.titles(vaultId)).toEqual(["old"]);
    await expect(carryOver(second)).rejects.toEqual(refused("NOT_A_KEY_HOLDER"));
    expect(await mine.store.listMembers(vaultId)).toHaveLength(1);
    expect(mine.events).toEqual(["holder-added", "holder-removed"]);
  });

  test("an entry that does not open keeps nobody from being removed", async () => {
    await mine.store.addHolder(vaultId, await second.asHolder());
    const damaged = envelope();
    // Four letters pass the file's form check, which asks only for texts, but can't be opened.
    // Placed first, the entry has to be passed before the good one is reached.
    const broken = { id: "00000000-0000-4000-8000-000000000000", ciphertext: "AAAA" };
    const { writeFileSync } = await import("node:fs");
    writeFileSync(
      `${mine.dir}/vaults/${vaultId}.json`,
      JSON.stringify({ ...damaged, bundles: [broken, ...damaged.bundles] }),
    );
    await expect(mine.store.readBundles(vaultId)).rejects.toEqual(refused("VAULT_CORRUPT"));
    await mine.store.removeHolder(vaultId, await idOf(second));
    // The broken entry is carried over unchanged and in its place, so nothing is lost because it
    // could not be sealed again.
    expect(envelope().bundles).toEqual([broken, expect.objectContaining({ id: damaged.bundles[0]?.id })]);
  });
});

describe("members", () => {
  test("are invited with a role, changed and removed", async () => {
    // An end equal to the present moment already counts as expired.
    await expect(invite({ expiresAt: iso(0) })).rejects.toEqual(refused("POLICY_ALREADY_EXPIRED"));
    // The cast gets past the compiler, so that the check at run time is what refuses the role.
    await expect(invite({ role: "owner" as never })).rejects.toThrow("unsupported role");
    expect(await invite()).toEqual({ memberId: "anna" });
    await expect(invite()).rejects.toEqual(refused("ALREADY_A_MEMBER"));
    await carryOver(guest);
    expect(await guest.titles(vaultId)).toEqual(["old"]);
    await expect(guest.store.addBundle(vaultId, conversation("x"))).rejects.toEqual(
      refused("ACCESS_DENIED", "Your role does not allow that action."),
    );
    expect(await mine.store.listMembers(vaultId)).toEqual([
      {
        memberId: await idOf(mine),
        role: "share",
        isYou: true,
        devices: [{ deviceId: await idOf(mine), label: "mine" }],
      },
      {
        memberId: "anna",
        role: "read",
        isYou: false,
        devices: [{ deviceId: await idOf(guest), label: "guest" }],
      },
    ]);

    await mine.store.setMemberPolicy(vaultId, { memberId: "anna", role: "contribute", expiresAt: iso(9) });
    // A policy is replaced as a whole: leaving out `expiresAt` removes the end set just before.
    await mine.store.setMemberPolicy(vaultId, { memberId: "anna", role: "contribute" });
    expect((await mine.store.listMembers(vaultId))[1]).not.toHaveProperty("expiresAt");
    const self = await idOf(mine);
    await expect(mine.store.setMemberPolicy(vaultId, { memberId: self, role: "read" })).rejects.toEqual(
      refused("CANNOT_EDIT_SELF"),
    );
    // Plain objects inherit `constructor`, so a lookup that did not ask for own keys would take it
    // for a member.
    for (const stranger of ["bert", "constructor"]) {
      await expect(mine.store.setMemberPolicy(vaultId, { memberId: stranger, role: "read" })).rejects.toEqual(
        refused("NOT_A_MEMBER"),
      );
    }
    await expect(mine.store.removeMember(vaultId, self)).rejects.toEqual(
      refused("CANNOT_REMOVE_SELF", "You cannot remove yourself."),
    );
    await mine.store.removeMember(vaultId, "anna");
    await expect(mine.store.removeMember(vaultId, "anna")).rejects.toEqual(refused("NOT_A_MEMBER"));
    expect([envelope().epoch, recipients()]).toEqual([2, [self]]);
    // Four calls succeeded and four events came; the refused ones emitted none.
    expect(mine.events).toEqual(["member-invited", "policy-changed", "policy-changed", "members-revoked"]);
  });

  test("whose access has ended lose the key", async () => {
    await invite({ expiresAt: iso(1000), role: "contribute" });
    await carryOver(guest);
    expect(await mine.store.sweepExpired(vaultId)).toEqual({ rotated: false, expired: [] });
    // Now exactly the end set by `iso(1000)`. The guest is refused by its own clock, with the copy
    // it already has.
    now += 1000;
    await expect(guest.store.getVault(vaultId)).rejects.toEqual(
      refused("ACCESS_DENIED", "Your access to this container has ended."),
    );
    expect(await guest.store.sweepAllExpired()).toEqual([]);
    const [first, again] = await Promise.all([
      mine.store.sweepExpired(vaultId),
      mine.store.sweepExpired(vaultId),
    ]);
    // Both simultaneous sweeps report the removal, yet the epoch is 2 and not 3: the key was
    // changed once.
    expect([first, again]).toEqual(Array(2).fill({ rotated: true, expired: ["anna"] }));
    expect([envelope().epoch, recipients()]).toEqual([2, [await idOf(mine)]]);
    expect(await mine.store.sweepAllExpired()).toEqual([]);

    await invite();
    // Unlike an invitation, a change to an end already reached is accepted, and it revokes the
    // member at once instead of reporting a changed policy.
    await mine.store.setMemberPolicy(vaultId, { memberId: "anna", role: "read", expiresAt: iso(0) });
    expect(await mine.store.listMembers(vaultId)).toHaveLength(1);
    expect(mine.events).toEqual(["member-invited", "members-revoked", "member-invited", "members-revoked"]);
  });

  test("act within their hours only", async () => {
    await invite({ accessWindows: [{ days: [2], start: "09:00", end: "11:00" }] });
    await carryOver(guest);
    expect(await guest.titles(vaultId)).toEqual(["old"]);
    // From 10:00 to 11:00 UTC on a Tuesday, day 2: the window's end itself is already outside.
    now += 3_600_000;
    await expect(guest.store.readBundles(vaultId)).rejects.toEqual(
      refused("ACCESS_DENIED", "Your access to this container is not open at this time."),
    );
  });
});
