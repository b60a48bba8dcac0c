/*
 * Drives the account provider with a test client that answers daemon commands from prepared
 * replies and records what was sent. The cases follow a sign-in from reading the status, through
 * starting a flow and opening the browser, to giving up, and check which commands the daemon gets
 * in which order. One case joins the provider to a real trace ledger to see what a sign-out
 * clears. The last table covers the address check that the provider runs when it is created.
 */
import { expect, test, vi } from "vitest";
import { createTraceLedger } from "../../privatemode/traceLedger.ts";
import { createTestClient } from "../testing/testClient.ts";
import { createAccountSessionProvider, resolveAccountAppUrl } from "./accountSession.ts";

const nonce = "a".repeat(64);
const appUrl = "https://web.test/app/";

// In the first row an authenticated reply wins over an active flow, an unknown persistence falls
// back to ephemeral, and a user with blank fields is dropped. A user sent along while nobody is
// signed in is left out as well. A restoring session and a failed request both read as
// unavailable.
test.each([
  [
    { authenticated: true, flowActive: true, persistence: "keychain", user: { name: " ", email: "" } },
    { state: "signed-in", persistence: "ephemeral" },
  ],
  [
    { authenticated: true, persistence: "secure-store", user: { name: " Ada " } },
    { user: { name: "Ada" }, persistence: "secure-store" },
  ],
  [{ flowActive: true, user: { name: "Ada" } }, { state: "signing-in" }],
  [{}, { state: "signed-out" }],
  [
    { authenticated: false, isRestoring: true },
    { state: "unavailable", persistence: "none" },
  ],
  [new Error("gone"), { state: "unavailable", persistence: "none", message: "gone" }],
])("status %#", async (reply, expected) => {
  const { client } = createTestClient({ AUTH_STATUS: reply });
  const status = await createAccountSessionProvider({ client, appUrl }).getStatus();
  expect(status).toMatchObject(expected);
  if (!("user" in expected)) expect(status).not.toHaveProperty("user");
});

test("a sign-out leaves no question in the list of what left this computer", async () => {
  const ada = { authenticated: true, user: { id: "ada" } };
  // The three status requests are answered in turn: signed in, still signed in, signed out.
  const { client } = createTestClient({ AUTH_STATUS: [ada, ada, {}] });
  const ledger = createTraceLedger();
  const account = createAccountSessionProvider({ client, appUrl, onChanged: ledger.forgetPreviews });
  // Makes ada the last account seen before anything is recorded, so that this first change has no
  // preview to clear.
  await account.getStatus();
  ledger.record({ destination: "a.test", plane: "private", summary: "POST /", preview: "Is it grave?" });
  // The same account again is no change, so the preview must survive this look.
  await account.getStatus();
  expect(ledger.list()).toMatchObject([{ preview: "Is it grave?" }]);
  await account.getStatus();
  // The entry itself stays after the sign-out; just its preview is gone.
  expect(ledger.list()).toMatchObject([{ summary: "POST /" }]);
  expect(ledger.list()[0]).not.toHaveProperty("preview");
});

test("an earlier sign-in that is still open is replaced, once", async () => {
  // The capitals check that the provider matches this message without regard to case.
  const busy = new Error("A sign-in is ALREADY in progress.");
  const daemon = createTestClient({ START_AUTH_FLOW: [busy, { port: 5_000, nonce }] });
  const openExternal = vi.fn(async () => {});
  const account = createAccountSessionProvider({ client: daemon.client, appUrl, openExternal });
  expect(await account.startSignIn()).toEqual({ started: true });
  // The path /app/ of the configured address does not carry over, because the sign-in page is
  // resolved from the root of the host.
  expect(openExternal).toHaveBeenCalledWith(`https://web.test/auth/local?port=5000&nonce=${nonce}`);
  expect(daemon.commands()).toEqual(["START_AUTH_FLOW", "CANCEL_AUTH_FLOW", "START_AUTH_FLOW"]);
  expect(daemon.sent[0]?.[1]).toEqual({ origin: "https://web.test" });

  const stuck = createTestClient({ START_AUTH_FLOW: busy });
  await expect(
    createAccountSessionProvider({ client: stuck.client, appUrl, openExternal }).startSignIn(),
  ).rejects.toBe(busy);
  // Start, cancel, start: a second refusal goes to the caller as the same error, with no further
  // attempt.
  expect(stuck.sent).toHaveLength(3);
});

// The first three challenges fail the check of port or nonce, so the browser is not tried. The
// fourth is valid and fails when the browser does not open.
test.each([
  [{ port: 0, nonce }, "AUTH_PROTOCOL_ERROR"],
  [{ port: 8080.5, nonce }, "AUTH_PROTOCOL_ERROR"],
  [{ port: 8080, nonce: "A".repeat(64) }, "AUTH_PROTOCOL_ERROR"],
  [{ port: 8080, nonce }, "AUTH_BROWSER_FAILED"],
])("giving up after %j closes the daemon's flow", async (challenge, code) => {
  // The cancel fails too, and its error must not take the place of the code that says why the
  // sign-in was given up.
  const daemon = createTestClient({ START_AUTH_FLOW: challenge, CANCEL_AUTH_FLOW: new Error("gone") });
  const openExternal = () => Promise.reject(new Error("no browser"));
  const account = createAccountSessionProvider({ client: daemon.client, appUrl, openExternal });
  await expect(account.startSignIn()).rejects.toMatchObject({ code });
  expect(daemon.commands()).toEqual(["START_AUTH_FLOW", "CANCEL_AUTH_FLOW"]);
});

test.each([
  ["https://web.test", "https://web.test/"],
  ["http://localhost:4000/app", "http://localhost:4000/app"],
  ["web.test", undefined],
  ["http://web.test", undefined],
  ["https://user@web.test", undefined],
  ["https://web.test/?a=1", undefined],
  ["https://web.test/#a", undefined],
])("the web app's address %s", (value, expected) => {
  // Rows without an expected address must throw. The bare host does not parse, and plain http is
  // refused for a host that is not loopback.
  if (expected) expect(resolveAccountAppUrl(value)).toBe(expected);
  else
    expect(() => resolveAccountAppUrl(value)).toThrow(
      expect.objectContaining({ code: "AUTH_CONFIGURATION_ERROR" }),
    );
});
