/*
 * Checks the privacy provider against a test client with prepared daemon replies and a dialog
 * whose answer is fixed. The cases cover when a confirmation is asked for, which updates are
 * refused before a request goes out, and how odd figures in replies are brought into range. What
 * was sent is compared as well, because a refusal has to leave the daemon untouched.
 */
import { expect, test, vi } from "vitest";
import type { DaemonReply } from "../driftwellIpcClient.ts";
import { createTestClient } from "../testing/testClient.ts";
import { createPrivacyDataControlsProvider } from "./privacyDataControls.ts";

/**
 * Builds a fresh provider for a case; confirmed is the answer that the dialog gives to every
 * question.
 */
const create = (replies: Record<string, DaemonReply>, confirmed = true) => {
  const daemon = createTestClient(replies);
  const confirmDanger = vi.fn(async () => confirmed);
  const provider = createPrivacyDataControlsProvider({
    client: daemon.client,
    confirmDanger,
    // Stands for a user who closes the save dialog without choosing a file.
    chooseExport: async () => undefined,
    telemetryLedgerPath: "/nonexistent/ledger.json",
  });
  return { provider, confirmDanger, sent: daemon.sent };
};

test("turning redaction off is confirmed here and sent with the confirmation", async () => {
  const agreed = create({});
  await agreed.provider.update({ redactionMode: "off", cloudMode: "private" });
  expect(agreed.confirmDanger).toHaveBeenCalledExactlyOnceWith("redaction-off");
  // Compared as text, so the one request, its fields and their order are all fixed.
  expect(JSON.stringify(agreed.sent)).toBe(
    '[["SET_PRIVACY_SETTINGS",{"cloudMode":"private","redactionMode":"off","confirmRedactionOff":true}]]',
  );

  const declined = create({}, false);
  await expect(declined.provider.update({ redactionMode: "off" })).rejects.toMatchObject({
    code: "USER_CANCELED",
  });
  await expect(declined.provider.deleteAccount()).rejects.toMatchObject({ code: "USER_CANCELED" });
  // Neither the update nor the deletion got as far as a request.
  expect(declined.sent).toEqual([]);
});

// A value of the wrong type for localPrivateMode is ignored, which leaves the update empty,
// whereas an unknown mode has its own error.
test.each([
  [{}, "PRIVACY_UPDATE_EMPTY"],
  [{ localPrivateMode: "yes" }, "PRIVACY_UPDATE_EMPTY"],
  [{ cloudMode: "incognito" }, "INVALID_CLOUD_MODE"],
  [{ redactionMode: "none" }, "INVALID_REDACTION_MODE"],
])("an update of %j is refused", async (changes, code) => {
  const { provider, sent } = create({});
  await expect(provider.update(changes as { localPrivateMode?: boolean })).rejects.toMatchObject({ code });
  expect(sent).toEqual([]);
});

test("replies are brought into bounds", async () => {
  const { provider } = create({
    GET_PRIVACY_STATE: {
      cloudAvailable: true,
      counts: { smart: "12", private: 2.5, incognito: -4 },
      lastModeChangeAt: "soon",
    },
    DELETE_ACCOUNT: { deleted: true, blobDeleteErrors: 2 },
    PREVIEW_REDACTION: { redactedText: "x", findings: [{ label: "" }, { label: "Email", token: "[E]" }] },
  });
  // The text "12" becomes 12, 2.5 rounds up to 3 and -4 is raised to 0. The unreadable date is
  // left out, and cloudState follows from cloudAvailable.
  expect(await provider.getState()).toEqual({
    localPrivateMode: false,
    cloudAvailable: true,
    cloudState: "ready",
    cloudMode: "smart",
    redactionMode: "balanced",
    counts: { smart: 12, private: 3, incognito: 0 },
  });
  // No cleanup tasks were given, so the 2 blob errors stand in for them.
  expect(await provider.deleteAccount()).toMatchObject({
    deleted: true,
    remoteCleanupTasks: 2,
    localCleanupErrors: 0,
  });
  // The finding with an empty label is dropped without losing the other one.
  expect((await provider.preview({ text: "x" })).findings).toEqual([{ label: "Email", token: "[E]" }]);
  expect(await provider.exportAccount()).toEqual({ canceled: true, exported: false, bytes: 0 });
});
