/*
 * Runs the real handler table behind the real dispatcher, so payload checks and the guard on
 * results take part in every expectation. `serve` turns a few fake providers into a function that
 * calls a channel, and `unavailable` asks that same function which methods have nothing behind
 * them. The tests go from no providers at all to single ones, and look at fallbacks, at follow-up
 * steps that may fail, and at conversions of what a provider returns.
 */
import { expect, test, vi } from "vitest";
import { type Channel, listMethods, type Result } from "./contract.ts";
import { createDispatcher } from "./dispatcher.ts";
import { createHandlers, notImplemented } from "./handlers.ts";
import type { BridgeProviders } from "./providers.ts";

/** Providers in tests serve only what the test calls. */
const serve = (providers: { [K in keyof BridgeProviders]: unknown } = {}) => {
  // The cast lets a test leave providers out or give them in part. The log is silenced because its
  // lines are not what these tests look at.
  const { dispatch } = createDispatcher(createHandlers(providers as BridgeProviders), { log: () => {} });
  return async (channel: Channel, payload?: unknown) => {
    const envelope = await dispatch(channel, payload);
    // Success gives the data and failure just the code, so one comparison covers either. A test
    // that needs the message of a failure cannot use this helper.
    return envelope.ok ? envelope.data : envelope.error.code;
  };
};

/**
 * Goes through the bridge like a window would, so it tests the list of capabilities and not the
 * handler table directly.
 */
const unavailable = async (call: ReturnType<typeof serve>) => {
  const { methods } = (await call("system.getCapabilities")) as Result<"system.getCapabilities">;
  return methods.filter(({ available }) => !available).map(({ channel }) => channel);
};

test("without providers, what needs none answers and the rest says that it is missing", async () => {
  const call = serve();
  expect(await call("system.getVersion")).toEqual({ version: "0.0.0" });
  expect(await call("sync.getStatus")).toEqual({ state: "offline", deviceCount: 0, transport: "none" });
  expect(await call("account.getStatus")).toMatchObject({
    message: "Corvane's local service is not available.",
  });
  expect(await call("system.listTraceEntries")).toEqual({ entries: [] });
  expect(await call("identity.getStatus")).toMatchObject({ configured: false });
  expect(await call("primaryStage.shapePrompt", { question: "Is 4111 1111 1111 1111 mine?" })).toMatchObject({
    prompt: expect.stringContaining("<user-question>Is [REDACTED:credit_card] mine?</user-question>"),
    sources: [],
  });
  expect(await call("account.signOut")).toBe("NOT_IMPLEMENTED");
  const { methods } = (await call("system.getCapabilities")) as Result<"system.getCapabilities">;
  // Every method of the contract must be listed, served or not. The first and last entries pin the
  // order.
  expect([methods.length, methods[0], methods.at(-1)?.channel]).toEqual([
    listMethods().length,
    { channel: "chat.send", available: false },
    "tesk.inspectEnvelope",
  ]);
  // An exact count: a method that gains or loses an answer without providers changes it, and the
  // number has to follow.
  expect(methods.filter(({ available }) => available)).toHaveLength(29);
});

// In the first row 3 pending changes mean "syncing", in the second 0 mean "synced". In the third
// the missing daemon outweighs the 3 that are pending.
test.each([
  [
    { daemonConnected: true, pendingCount: 3, syncEnabled: true },
    { state: "syncing", transport: "direct" },
  ],
  [
    { daemonConnected: true, pendingCount: 0 },
    { state: "synced", transport: "none" },
  ],
  [
    { daemonConnected: false, pendingCount: 3 },
    { state: "offline", transport: "none" },
  ],
])("the runtime's status %j stands in for the sync status", async (runtime, status) => {
  const call = serve({
    // The sync provider is there but has no answer, which is what makes the runtime's status step
    // in.
    runtimeStatusProvider: () => runtime,
    syncProvider: { getStatus: async () => undefined },
  });
  // The device count stays 0 in every row, since the runtime's status does not carry one.
  expect(await call("sync.getStatus")).toEqual({ deviceCount: 0, ...status });
});

test("operations are called on their provider; missing ones and fallbacks are listed as unavailable", async () => {
  const shares = {
    suffix: "!",
    // Reads `this.suffix`, so it works only if it is called on its provider. Taken off the object
    // and called alone, it could not give "a!".
    getShareStatus({ shareId }: { shareId: string }) {
      return { shareId: shareId + this.suffix, syncState: "synced" };
    },
    createShare: notImplemented("files.createShare"),
  };
  const call = serve({
    syncProvider: { getStatus: () => undefined, listDevices: () => ({ devices: [] }) },
    sharesProvider: shares,
    filesProvider: { listIndexed: () => ({ entries: [] }) },
  });
  expect(await call("files.getShareStatus", { shareId: "a" })).toEqual({
    shareId: "a!",
    syncState: "synced",
  });
  expect(await call("files.listIndexed")).toEqual({ entries: [] });
  // The payload has to be valid, or the answer would be a validation error and not the missing
  // operation.
  expect(await call("files.createShare", { path: "/a", withHandle: "@b" })).toBe("NOT_IMPLEMENTED");
  const missing = await unavailable(call);
  // `getStatus` and `listDevices` are absent from this list because the provider has functions for
  // them, even though the first returns nothing.
  expect(missing.filter((channel) => channel.startsWith("sync."))).toEqual([
    "sync.requestPairing",
    "sync.pairDevice",
    "sync.revokeDevice",
  ]);
  // The provider does have this entry, but one made by `notImplemented`, so the mere presence of a
  // function does not make a method available.
  expect(missing).toContain("files.createShare");
  expect(missing).not.toContain("files.getShareStatus");
});

test("an identity step is followed by the vault, whose failure it survives", async () => {
  // Fails every time, so a good answer from the identity step shows that this failure was kept
  // from the caller.
  const ensurePersonalVault = vi.fn(async () => {
    throw new Error("disk full");
  });
  const call = serve({
    vaultProvider: { ensurePersonalVault },
    identityStore: {
      createSilent: async () => ({ fingerprint: "f", created: true }),
      // Its code must reach the caller, unlike the vault's failure, because here the requested
      // step itself did not succeed.
      restoreFromRecoveryPhrase: async () => {
        throw Object.assign(new Error("wrong"), { code: "INVALID_RECOVERY_PHRASE" });
      },
    },
  });
  expect(await call("identity.createSilent")).toEqual({ fingerprint: "f", created: true });
  expect(ensurePersonalVault).toHaveBeenCalledTimes(1);
  expect(await call("identity.restoreFromRecoveryPhrase", { candidateRecoveryPhrase: "w" })).toBe(
    "INVALID_RECOVERY_PHRASE",
  );
  // Still one call, the one from `createSilent`: a failed restore must not go on to the vault.
  expect(ensurePersonalVault).toHaveBeenCalledTimes(1);
});

test("signing out unlinks the e-mail address, if it can", async () => {
  // Rejects as it would without a connection. The session has ended by then, so the answer has to
  // stay `signedOut: true`.
  const unlinkEmail = vi.fn(async () => {
    throw new Error("offline");
  });
  const call = serve({
    accountSessionProvider: { signOut: async () => ({ signedOut: true }) },
    identityStore: { unlinkEmail },
  });
  expect(await call("account.signOut")).toEqual({ signedOut: true });
  // Without this, the test would also pass if the address were never unlinked.
  expect(unlinkEmail).toHaveBeenCalledTimes(1);
});

test("a bare function serves the update check alone, and the ledger's status becomes text", async () => {
  // One status is a number and one is absent. The first must become "200", as the contract asks
  // for text, and the second must not turn into the text "undefined".
  const list = vi.fn(() => [{ id: "1", status: 200 }, { id: "2" }]);
  const call = serve({ updateStatusProvider: () => ({ state: "current" }), traceLedger: { list } });
  expect(await call("system.checkForUpdate")).toEqual({ state: "current" });
  // A bare function has no way to download, and this comes back as an ordinary result with a
  // reason, not as the code NOT_IMPLEMENTED.
  expect(await call("system.downloadUpdate")).toEqual({ state: "unavailable", reason: "not-configured" });
  expect(await call("system.listTraceEntries")).toEqual({
    entries: [{ id: "1", status: "200" }, { id: "2" }],
  });
  // The ledger is asked for no more than the 500 entries that the contract allows in one answer.
  expect(list).toHaveBeenCalledWith({ limit: 500 });
});
