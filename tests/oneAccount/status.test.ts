/** The window does not poll the daemon's status, so it is only as current as the daemon's events. */
import { expect, onTestFinished, test, vi } from "vitest";
import { followDaemon } from "#core/runtime/liveSubscriptions.ts";
import { startComputer, startService, startSignedIn } from "./testing/computers.ts";

test("who reads the status on each event sees a sign-in, a service out of reach and a sign-out", async () => {
  const { daemon, line, signIn, signOut } = await startComputer(startService());
  const { request } = daemon.client;
  let seen = {};
  let reading = Promise.resolve();
  const read = async () => {
    // Builds one new object from both answers, so a check never sees half of an update. Where both
    // have a field of the same name, the daemon status wins.
    seen = { ...(await request("AUTH_STATUS")), ...(await request("GET_DAEMON_STATUS")) };
  };
  onTestFinished(
    followDaemon(daemon.client, "STATUS_CHANGES", () => {
      // Reads are queued one behind the other, so a slow older answer cannot overwrite a newer
      // one. The `catch` keeps the queue going after a failed read.
      reading = reading.then(read).catch(() => {});
    }),
  );
  // Polls through a function because `read` replaces the object in `seen`, and a reference taken
  // once would stay at the old state.
  const expectSeen = (status: object) => expect.poll(() => seen).toMatchObject(status);

  await expectSeen({ authenticated: false, flowActive: false });
  await request("START_AUTH_FLOW", { origin: line.origin });
  await expectSeen({ flowActive: true });
  await request("CANCEL_AUTH_FLOW");
  await expectSeen({ flowActive: false });

  await signIn();
  await daemon.syncAccount();
  await expectSeen({ authenticated: true, user: { email: "ada@example.org" }, syncEnabled: true });
  await line.cut();
  await daemon.syncAccount();
  await expectSeen({ accountReachable: false });
  await signOut();
  await expectSeen({ authenticated: false });
});

test("after the window has read the shared settings, the daemon tells of a change on the web within 15 s", async () => {
  const { daemon, browser } = await startSignedIn();
  // Only intervals are faked, and before the request, so that one set from then on obeys the
  // test's clock. `setTimeout` stays real, which lets the requests in between complete.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  await daemon.client.request("GET_COMMAND_STATE");
  const heard = vi.fn();
  onTestFinished((await daemon.client.subscribe("STATUS_CHANGES", {}, heard)).close);
  // The event that opens the subscription has arrived by the end of another request.
  await daemon.client.request("AUTH_STATUS");
  // Fixes the starting point at exactly one call, so more than one at the end proves a new event.
  expect(heard).toHaveBeenCalledTimes(1);

  const command = { protocolVersion: 1, commandId: "settings.update", confirmed: true };
  await browser.post("/v1/commands/execute", { ...command, args: { strategy: "debate" } });
  vi.advanceTimersByTime(15_000);
  vi.useRealTimers();
  await expect.poll(() => heard.mock.calls.length).toBeGreaterThan(1);
});

test("who follows the history only after the daemon's first pull is still told to read it", async () => {
  const { daemon } = await startSignedIn();
  await daemon.syncAccount();
  const heard = vi.fn();
  // The pull is over by now, so a call can only come from opening the subscription or from
  // something after it.
  onTestFinished((await daemon.client.subscribe("HISTORY_CHANGES", {}, heard)).close);
  await daemon.client.request("AUTH_STATUS");
  expect(heard).toHaveBeenCalled();
});
