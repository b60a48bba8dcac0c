import { spawnSync } from "node:child_process";
import { randomUUID } from "node:crypto";
import { expect, test } from "vitest";
import { createDefaultKeystore, createInMemoryKeystore } from "./keystore.ts";

const real =
  process.env.TEST_KEYRING === undefined ? [] : [["the real one", createDefaultKeystore()] as const];

test.each([["in memory", createInMemoryKeystore()] as const, ...real])("%s keeps texts", async (_, store) => {
  const account = `phrase:${randomUUID()}`;
  expect(await store.getSecret(account)).toBeNull();
  await store.setSecret(account, "first");
  await store.setSecret(account, "zweites — ✓".repeat(40));
  expect(await store.getSecret(account)).toBe("zweites — ✓".repeat(40));
  await store.deleteSecret(account);
  await store.deleteSecret(account);
  expect(await store.getSecret(account)).toBeNull();
});

test("without a credential service nothing is stored", () => {
  // A process of its own: a connection once made outlives the service's address.
  const program = `
    import { createDefaultKeystore } from ${JSON.stringify(import.meta.resolve("./keystore.ts"))};
    import { createIdentityStore } from ${JSON.stringify(import.meta.resolve("./store.ts"))};
    const identity = createIdentityStore({ keystore: createDefaultKeystore() });
    const failure = await identity.createSilent().catch(({ code }) => code);
    console.log(failure, (await identity.getStatus()).accountType);`;
  const { stdout } = spawnSync(process.execPath, ["--import", "tsx", "--input-type=module", "-e", program], {
    env: { PATH: process.env.PATH, DBUS_SESSION_BUS_ADDRESS: "unix:path=/nonexistent" },
    encoding: "utf8",
  });
  expect(stdout).toBe("KEYCHAIN_UNAVAILABLE none\n");
});

test("every failure of the credential store is one and the same", async () => {
  const fails = async () => {
    throw new Error("org.freedesktop.Secret.Error.IsLocked /home/someone");
  };
  const store = createDefaultKeystore({ setSecret: fails, getSecret: fails, deleteSecret: fails });
  for (const operation of [store.setSecret("a", "b"), store.getSecret("a"), store.deleteSecret("a")]) {
    const failure = await operation.catch((caught) => caught);
    expect(failure).toMatchObject({
      code: "KEYCHAIN_UNAVAILABLE",
      message: expect.stringMatching(/^This computer has no secure credential store/),
    });
    expect(failure.cause).toBeUndefined();
  }
});
