/*
 * Checks the memory of opened conversations through a real store on a test device. Each test
 * starts from a personal vault holding "one" and "two", then changes, locks or damages it between
 * readings. Object identity shows whether a conversation came from memory or was decrypted again.
 * The last test looks at the file text itself after removals.
 */
import { afterEach, expect, test } from "vitest";
import { conversation, createTestDevice, removeTestDevice, type TestDevice } from "../testing/testDevice.ts";
import type { VaultErrorCode } from "../types.ts";

const refused = (code: VaultErrorCode | "KEYCHAIN_UNAVAILABLE") => expect.objectContaining({ code });

const devices: TestDevice[] = [];
// splice(0) empties the list while handing over its devices, so none is removed twice.
afterEach(() => {
  for (const device of devices.splice(0)) removeTestDevice(device);
});

async function start() {
  const device = createTestDevice();
  devices.push(device);
  const { store } = device;
  const { vaultId } = await store.ensurePersonalVault();
  await store.addBundle(vaultId, conversation("one"));
  await store.addBundle(vaultId, conversation("two"));
  return { ...device, vaultId, read: () => store.readBundles(vaultId) };
}

test("what was read before is not decrypted again, and each reading shows the vault as it is now", async () => {
  const { store, vaultId, read, restart } = await start();
  const [one, two] = await read();
  await store.addBundle(vaultId, conversation("three"));
  const all = await read();
  expect(all.map(({ title }) => title)).toEqual(["one", "two", "three"]);
  // The same objects, not merely equal ones: adding "three" left the sealed texts of the first two
  // alone.
  expect([all[0] === one, all[1] === two]).toEqual([true, true]);

  await store.removeBundles(vaultId, ({ title }) => title === "one");
  expect((await read()).map(({ title }) => title)).toEqual(["two", "three"]);
  // Whoever writes the file, and under whatever key.
  await restart().addBundle(vaultId, conversation("four"));
  await store.rotateKey(vaultId);
  expect((await read()).map(({ title }) => title)).toEqual(["two", "three", "four"]);
});

test("a vault that is locked or damaged meanwhile is not answered from memory", async () => {
  const { store, vaultId, read, setLocked, damage } = await start();
  const [one] = await read();
  setLocked(true);
  await expect(read()).rejects.toEqual(refused("KEYCHAIN_UNAVAILABLE"));
  setLocked(false);
  const [again] = await read();
  expect(again).toEqual(one);
  // The failed reading dropped what was remembered, so the unlocked vault is decrypted into a new
  // object.
  expect(again).not.toBe(one);

  damage(vaultId, "ciphertext");
  // Twice, because a reading that skipped damage keeps no stamp: it must neither satisfy the
  // strict reading after it nor hide the damage in the next round.
  for (let times = 0; times < 2; times++) {
    expect((await store.readBundles(vaultId, { skipDamaged: true })).map(({ title }) => title)).toEqual([
      "two",
    ]);
    await expect(read()).rejects.toEqual(refused("VAULT_CORRUPT"));
  }
});

test("a removal leaves all else in the file as it was, in the form that a change reads", async () => {
  const { store, vaultId, file } = await start();
  await store.addFactDelta(vaultId, { key: "k", value: "v", updatedAt: 1, deviceId: "d" });
  await store.setIndex(vaultId, Buffer.from("index"));
  const before = JSON.parse(file(vaultId));
  await store.removeBundles(vaultId, ({ title }) => title === "one");
  const after = file(vaultId);
  const [{ id }, two] = before.bundles;
  // The removed entry keeps its id and place, with another ciphertext in it.
  expect(JSON.parse(after)).toEqual({ ...before, bundles: [{ id, ciphertext: expect.any(String) }, two] });
  expect(after).toBe(JSON.stringify(JSON.parse(after)));

  const { vaultId: empty } = await store.createVault({ name: "Empty" });
  const text = file(empty);
  await store.removeBundles(empty, () => true);
  // Nothing to remove means the text stays the same, even with a filter that matches everything.
  expect(file(empty)).toBe(text);
});
