/*
 * Plays two computers of one user as separate processes and follows them from first meeting to
 * revocation. `startComputer` runs each with its own folder, session bus and keyring, and returns
 * a function that writes a call as a JSON line to the process and reads one line back as its
 * answer. Calls to one computer go strictly one after another, while the two computers work
 * independently. State that has to travel between them is polled through `settled`.
 */
import { spawn } from "node:child_process";
import { createSocket } from "node:dgram";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { expect, onTestFinished, test } from "vitest";
import { conversation } from "#core/vault/testing/testDevice.ts";
import type { VaultEnvelope, VaultSummary } from "#core/vault/types.ts";

const root = join(import.meta.dirname, "../..");

/**
 * Port 0 lets the system choose, and the number can be read only once the socket is bound. The
 * socket is closed again so that the computer can bind the port itself.
 */
async function freePort(): Promise<number> {
  const socket = createSocket("udp4").bind(0, "127.0.0.1");
  await once(socket, "listening");
  const { port } = socket.address();
  socket.close();
  return port;
}

/** Gives a function that calls the computer: `desk("vaults", "listVaults")`. */
function startComputer(beaconPort: number, otherBeaconPort: number) {
  const dir = mkdtempSync(join(tmpdir(), "computer-"));
  const program = [
    "--import",
    "tsx",
    join(import.meta.dirname, "testing/testComputer.ts"),
    dir,
    beaconPort,
    otherBeaconPort,
  ];
  // `spawn` takes only strings, hence the mapping of the port numbers. The script's path is
  // relative and depends on `cwd`. Errors go to the test's own stderr, which leaves stdout for
  // answers.
  const computer = spawn(
    "dbus-run-session",
    ["--", "tools/withKeyring.sh", process.execPath, ...program.map(String)],
    { cwd: root, stdio: ["pipe", "pipe", "inherit"] },
  );
  // Closing stdin is what lets the process end. Its folder is removed only after the exit, when
  // nothing can write there any more.
  onTestFinished(async () => {
    computer.stdin.end();
    await once(computer, "exit");
    rmSync(dir, { recursive: true, force: true });
  });
  const answers = createInterface({ input: computer.stdout })[Symbol.asyncIterator]();
  // Answers carry no id and are matched to calls by order alone, so each call waits here until the
  // one before it has been answered.
  let last: Promise<unknown> = Promise.resolve();
  return <T>(...call: [target: string, operation: string, ...parameters: unknown[]]): Promise<T> => {
    const answer = last.then(async () => {
      computer.stdin.write(`${JSON.stringify(call)}\n`);
      // JSON drops an undefined result, so an empty object means success without a value. A
      // failure is recognised by its `message`, and its code is put back on the error for tests to
      // match.
      const { result, ...failure } = JSON.parse((await answers.next()).value as string);
      if ("message" in failure) throw Object.assign(new Error(failure.message), { code: failure.code });
      return result as T;
    });
    // The caller still receives the failure through `answer`. The chain swallows it, otherwise one
    // rejected call would make the later ones fail as well.
    last = answer.catch(() => undefined);
    return answer;
  };
}
type Computer = ReturnType<typeof startComputer>;

const settled = (check: () => unknown) => expect.poll(check, { interval: 100 });

test("two computers of one user meet, pair by a code and hold the same until one is revoked", async () => {
  // The ports are passed crosswise: what is one computer's own beacon port is the other's target.
  const [one, two] = [await freePort(), await freePort()];
  const [desk, laptop] = [startComputer(one, two), startComputer(two, one)];
  const write = (computer: Computer, vaultId: string, title: string) =>
    computer("vaults", "addBundle", vaultId, conversation(title));
  const titles = async (computer: Computer, vaultId: string) =>
    (await computer<{ title: string }[]>("vaults", "readBundles", vaultId)).map(({ title }) => title).sort();

  expect(await desk("sync", "getStatus")).toBeUndefined();
  await expect(desk("sync", "requestPairing")).rejects.toMatchObject({ code: "NO_IDENTITY" });
  await desk("identity", "createAnonymous", { acknowledgedNoRecovery: true });
  const { phraseWords } = await desk<{ phraseWords: string[] }>("identity", "revealRecoveryPhrase");
  await desk("identity", "confirmRecoveryPhrase");
  // Restoring from the desk's phrase gives both computers the same identity, though they are still
  // separate devices.
  await laptop("identity", "restoreFromRecoveryPhrase", { candidateRecoveryPhrase: phraseWords.join(" ") });
  const { vaultId } = await desk<{ vaultId: string }>("vaults", "ensurePersonalVault");
  await laptop("vaults", "ensurePersonalVault");
  await write(desk, vaultId, "before");
  await desk("sync", "getStatus");

  // The first try may come before the two have found each other.
  let displayCode = "";
  // A rejected request is simply tried again by the poll. `displayCode` keeps the result of the
  // latest try, which is the one that matched.
  await settled(async () => {
    ({ displayCode } = await laptop<{ displayCode: string }>("sync", "requestPairing"));
    return displayCode;
  }).toMatch(/^\d{4} \d{4}$/);
  // The request is on its way when the code shows; a user types it later.
  await settled(() => desk("events", "list")).toContain("sync.pairingRequested");
  // The id returned is the laptop's: further down the laptop may not revoke it, because it would
  // be revoking itself.
  const { deviceId } = await desk<{ deviceId: string }>("sync", "pairDevice", { pairingCode: displayCode });
  const vaultIds = async () =>
    (await laptop<VaultSummary[]>("vaults", "listVaults")).map((vault) => vault.vaultId);
  await settled(vaultIds).toEqual([vaultId]);

  await write(desk, vaultId, "desk 1");
  await write(laptop, vaultId, "laptop 1");
  const together = ["before", "desk 1", "laptop 1"];
  for (const computer of [desk, laptop]) await settled(() => titles(computer, vaultId)).toEqual(together);
  expect(await desk("sync", "getStatus")).toMatchObject({ deviceCount: 2, transport: "direct" });

  await laptop("cable", "pull");
  // Both writes below must happen while apart, so the desk has to notice the loss first. Its list
  // then lacks "laptop 2" until the cable is back.
  await settled(() => desk("sync", "getStatus")).toMatchObject({ transport: "none" });
  await write(desk, vaultId, "desk 2");
  await write(laptop, vaultId, "laptop 2");
  expect(await titles(desk, vaultId)).toEqual([...together, "desk 2"].sort());
  await laptop("cable", "plugIn");
  const all = [...together, "desk 2", "laptop 2"].sort();
  for (const computer of [desk, laptop]) await settled(() => titles(computer, vaultId)).toEqual(all);

  await expect(laptop("sync", "revokeDevice", { deviceId })).rejects.toMatchObject({
    code: "CANNOT_REVOKE_SELF",
  });
  expect(await desk("sync", "revokeDevice", { deviceId })).toEqual({ revoked: true });
  await write(desk, vaultId, "after");
  // That something does not arrive cannot be polled for, so this gives "after" a second and a half
  // to turn up before checking that it did not.
  await new Promise((resolve) => setTimeout(resolve, 1_500));
  expect(await titles(laptop, vaultId)).toEqual(all);
  // Being cut off from sync is not the whole of it: an envelope carried over by hand is refused
  // too, since the laptop no longer holds a key.
  const envelope = await desk<VaultEnvelope>("vaults", "serialize", vaultId);
  await expect(laptop("vaults", "importEnvelope", envelope)).rejects.toMatchObject({
    code: "NOT_A_KEY_HOLDER",
  });
});
