/*
 * Exercises the credential store through set, get and delete, once in memory and, on request,
 * against the system's own. Cases that depend on the session bus run a small program in a child
 * process and judge it by its printed lines. The remaining ones hand createDefaultKeystore a
 * backend whose functions reject, and look at the error that comes out.
 */
import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { CodedError } from "#node/errors.ts";
import { createDefaultKeystore, createInMemoryKeystore, explainKeystoreFailure } from "./keystore.ts";

/**
 * Unless TEST_KEYRING is defined the list is empty, so a plain run leaves the user's keyring
 * alone.
 */
const real =
  process.env.TEST_KEYRING === undefined ? [] : [["the real one", createDefaultKeystore()] as const];

test.each([["in memory", createInMemoryKeystore()] as const, ...real])("%s keeps texts", async (_, store) => {
  // A random account can't meet an entry that an earlier, broken run left in the real keyring.
  const account = `phrase:${randomUUID()}`;
  expect(await store.getSecret(account)).toBeNull();
  await store.setSecret(account, "first");
  // The second write has to replace the first. Its 11 characters repeated 40 times make 440
  // characters, or 600 bytes in UTF-8, which tests length and encoding together.
  await store.setSecret(account, "zweites — ✓".repeat(40));
  expect(await store.getSecret(account)).toBe("zweites — ✓".repeat(40));
  await store.deleteSecret(account);
  // Deleting what is already gone must succeed: a discard that is tried again after a crash
  // deletes the same accounts once more.
  await store.deleteSecret(account);
  expect(await store.getSecret(account)).toBeNull();
});

test("without a credential service nothing is stored, and nowhere else either", () => {
  const dir = mkdtempSync(join(tmpdir(), "no-service-"));
  onTestFinished(() => rmSync(dir, { recursive: true }));
  // A process of its own: a connection once made outlives the service's address.
  const program = `
    import { createDefaultKeystore } from ${JSON.stringify(import.meta.resolve("./keystore.ts"))};
    import { createIdentityStore } from ${JSON.stringify(import.meta.resolve("./store.ts"))};
    import { createVaultStore } from ${JSON.stringify(import.meta.resolve("../vault/store.ts"))};
    const keystore = createDefaultKeystore();
    const identity = createIdentityStore({ keystore, statePath: process.argv[1] + "/identity-state.json" });
    const vaults = createVaultStore({ keystore, dir: process.argv[1] + "/vault" });
    for (const step of [identity.createSilent, vaults.ensurePersonalVault])
      console.log(await step().catch(({ code }) => code));
    console.log((await identity.getStatus()).accountType);`;
  // The environment is replaced as a whole, so the child can't inherit the address of a working
  // bus. With -e, the first extra argument, dir, is process.argv[1].
  const { stdout } = spawnSync(
    process.execPath,
    ["--import", "tsx", "--input-type=module", "-e", program, dir],
    { env: { PATH: process.env.PATH, DBUS_SESSION_BUS_ADDRESS: "unix:path=/nonexistent" }, encoding: "utf8" },
  );
  expect(stdout).toBe("KEYCHAIN_UNAVAILABLE\nKEYCHAIN_UNAVAILABLE\nnone\n");
  // The folder stays empty because a refused secret ends the creation before its state is saved.
  expect(readdirSync(dir)).toEqual([]);
});

test("any number of reads needs one connection, and a restarted credential service is found again", () => {
  const program = `
    import { execSync } from "node:child_process";
    import { readdirSync } from "node:fs";
    import { createDefaultKeystore } from ${JSON.stringify(import.meta.resolve("./keystore.ts"))};
    const keystore = createDefaultKeystore();
    const open = () => readdirSync("/proc/self/fd").length;
    await keystore.setSecret("phrase:a", "kept");
    const before = open();
    for (let read = 0; read < 200; read++) await keystore.getSecret("phrase:a");
    console.log(open() - before < 10);
    const service = String(execSync(
      "gdbus call -e -d org.freedesktop.DBus -o / -m org.freedesktop.DBus.GetConnectionUnixProcessID org.freedesktop.secrets",
    ));
    process.kill(Number(/uint32 (.+),/.exec(service)[1]), "SIGKILL");
    console.log(await keystore.getSecret("phrase:a"));`;
  const node = [process.execPath, "--import", "tsx", "--input-type=module", "-e", program];
  // The private session bus means that the service killed by the program is not the one of the
  // user's desktop. A growth of fewer than 10 descriptors over 200 reads rules out one connection
  // per read.
  const { stdout } = spawnSync("dbus-run-session", ["--", "tools/withKeyring.sh", ...node], {
    encoding: "utf8",
    timeout: 120_000,
  });
  expect(stdout).toBe("true\nkept\n");
});

test("every failure of the credential store is one and the same", async () => {
  const fails = async () => {
    throw new Error("org.freedesktop.Secret.Error.IsLocked /home/someone");
  };
  const store = createDefaultKeystore({ setSecret: fails, getSecret: fails, deleteSecret: fails });
  for (const operation of [store.setSecret("a", "b"), store.getSecret("a"), store.deleteSecret("a")]) {
    // An operation that wrongly succeeds yields no error object here, and the match below fails.
    const failure = await operation.catch((caught) => caught);
    expect(failure).toMatchObject({
      code: "KEYCHAIN_UNAVAILABLE",
      message: expect.stringMatching(/^This computer has no secure credential store/),
    });
    // The backend's text holds a path in a home folder; a cause would carry it into whatever logs
    // the error.
    expect(failure.cause).toBeUndefined();
  }
});

test("a store that is only locked, or has no room to write, is not called missing", async () => {
  // A CodedError keeps its message while its code becomes the common one; the plain Error of the
  // test above loses both.
  const locked = async () => {
    throw new CodedError("KEYRING_LOCKED", "Your system's keyring is locked.");
  };
  const store = createDefaultKeystore({ setSecret: locked, getSecret: locked, deleteSecret: locked });
  await expect(store.getSecret("a")).rejects.toMatchObject({
    code: "KEYCHAIN_UNAVAILABLE",
    message: "Your system's keyring is locked.",
  });
  expect(explainKeystoreFailure(new Error("PlatformFailure"), "missing", false)).toContain("disk is full");
});
