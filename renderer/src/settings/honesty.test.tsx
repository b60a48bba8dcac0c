/** The settings report as done only what was done. */

import { act, render, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { answerQuestions } from "../../dev/answerQuestions.ts";
import { sampleAnswers } from "../../dev/answers.ts";
import { type Answers, createFakeBridge } from "../../dev/fakeBridge.ts";
import { StatusBar } from "../bars/StatusBar.tsx";
import { privacyBridge } from "../lib/bridge/index.ts";
import { ConnectionsWorkspace } from "./connections/ConnectionsWorkspace.tsx";
import { DiagnosticsSection } from "./diagnostics/DiagnosticsSection.tsx";
import { LocalRunnerSettings } from "./integrations/LocalRunnerSettings.tsx";
import { PrivacyWorkspace } from "./privacy/PrivacyWorkspace.tsx";
import { UsageSection } from "./usage/UsageSection.tsx";
import { DevicesSection } from "./vaults/DevicesSection.tsx";
import { VaultContainers } from "./vaults/VaultContainers.tsx";
import { VaultKeys } from "./vaults/VaultKeys.tsx";

/**
 * Renders settings sections on a fake bridge and checks the words that a user reads after a
 * failed, partial or late outcome. `bridge` lays a test's answers over the samples and puts the
 * result on the global object, so it has to run before anything is rendered or read. The fake it
 * returns lets a test change answers midway and look at what was sent. Where timing matters, a
 * test keeps the resolver of a promise and decides itself when the answer comes.
 */
const bridge = (answers: Answers = {}) => {
  const fake = createFakeBridge({ ...sampleAnswers(), ...answers });
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  return fake;
};
// Otherwise a test that forgot to set up its bridge would run on the answers of the one before.
afterEach(() => {
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
});

// The first row is the ready case. The others differ from it in one condition each, so the text
// has to name that condition as the reason.
test.each([
  ["signed-in", false, true, /^Ready\./],
  ["signed-in", false, false, /^Not ready\. Connect a model vendor/],
  ["signed-in", true, true, /^Not ready\. This computer is set to local only/],
  ["signed-out", false, true, /^Not ready\..*sign in to Corvane first/],
] as const)("%s, Local only %s, a model %s: agents are %s", async (state, localOnly, enabled, said) => {
  const status = { transport: "local", delegateRunning: false, peers: [], servedTools: [] };
  bridge({
    "account.getStatus": () => ({ state, persistence: "secure-store", message: "So it is." }),
    "agents.deviceStatus": () => ({ enabled, ...status }),
  });
  render(<LocalRunnerSettings localOnly={localOnly} />);
  // The search is the assertion: it rejects if the text does not appear in time.
  await screen.findByText(said);
});

test("a key that could not be checked is not called validated, and a refused one is forgotten", async () => {
  const user = userEvent.setup();
  // The key is stored but not validated, which is the middle outcome between success and refusal.
  const fake = bridge({
    "connections.set": ({ vendor }) => ({
      ...{ stored: true, validated: false, vendor },
      reason: "Groq refused the question: Not in your country.",
    }),
  });
  render(<ConnectionsWorkspace />);
  await user.click(await screen.findByRole("button", { name: /^Groq/ }));
  const dialog = within(await screen.findByRole("dialog"));
  await user.type(dialog.getByLabelText(/^API key/), "secret");
  await user.click(dialog.getByRole("button", { name: "Validate and connect" }));
  // Looked for inside the dialog, because the workspace shows its notice there while one is open.
  expect((await dialog.findByRole("status")).textContent).toMatch(
    /could not be checked.*Not in your country/,
  );

  // Changes the answer while the dialog stays open, so the second attempt meets a refusal.
  fake.answer({
    "connections.set": () => {
      throw new Error("Enter a valid API key.");
    },
  });
  await user.type(dialog.getByLabelText(/^Label/), "Work");
  await user.type(dialog.getByLabelText(/^API key/), "wrong");
  // This name also shows that the first save counted: the vendor is taken as connected although
  // its key could not be checked.
  await user.click(dialog.getByRole("button", { name: "Replace connection" }));
  expect((await dialog.findByRole("alert")).textContent).toContain("Enter a valid API key.");
  // A refusal empties the key field alone. The label stays, so it need not be typed again.
  expect(dialog.getByLabelText(/^API key/)).toHaveProperty("value", "");
  expect(dialog.getByLabelText(/^Label/)).toHaveProperty("value", "Work");
});

// Each row breaks one half of the proof that disconnect asks for. With true, the service reports
// the removal but the list still has the key; with false, the list looks right but the removal was
// not confirmed.
test.each([
  ["is still listed", true],
  ["may lie with the local service, which did not answer", false],
])("a key that %s was not removed", async (_, removed) => {
  const user = userEvent.setup();
  // Says yes to the confirmation, without which disconnect returns before it calls the bridge.
  answerQuestions(() => true);
  const fake = bridge();
  // The list changes during the removal and not before, so that the vendor is first shown as
  // connected and can be disconnected. The answer uses `fake` itself, and so is given after it
  // exists.
  fake.answer({
    "connections.remove": ({ vendor }) => {
      // Without the local service, the list lacks what only that one has.
      if (!removed)
        fake.answer({ "connections.list": () => ({ connections: [{ vendor, configured: false }] }) });
      return { removed, vendor };
    },
  });
  render(<ConnectionsWorkspace />);
  await user.click(await screen.findByRole("button", { name: /^Mistral/ }));
  await user.click(await screen.findByRole("button", { name: "Disconnect" }));
  expect((await screen.findByRole("alert")).textContent).toContain("Mistral may still be connected");
});

test("a key that is saved late marks its own vendor, and trying again takes an old failure away", async () => {
  const user = userEvent.setup();
  // Does nothing until a save is sent, which puts the resolver of that call here. The type admits
  // a rejected promise, since resolving with one makes the pending call fail.
  let save = (_outcome: Promise<never> | { stored: true; validated: true; vendor: "groq" }) => {};
  bridge({
    "connections.set": () =>
      new Promise((resolve) => {
        save = resolve;
      }),
  });
  render(<ConnectionsWorkspace />);
  // Closes the dialog while the save is still pending, so the outcome arrives when its own dialog
  // is gone.
  const connect = async (vendor: RegExp) => {
    await user.click(await screen.findByRole("button", { name: vendor }));
    await user.type(await screen.findByLabelText(/^API key/), "secret");
    await user.click(screen.getByRole("button", { name: "Validate and connect" }));
    await user.click(screen.getByRole("button", { name: "Close" }));
  };
  await connect(/^Groq/);
  await user.click(screen.getByRole("button", { name: /^Cohere/ }));
  // Groq's answer comes while Cohere's dialog is open.
  save({ stored: true, validated: true, vendor: "groq" });
  await screen.findByText("Groq was validated and connected.");
  // Cohere's button still offers a first connection. Had the late answer marked whichever row was
  // selected, it would offer a replacement.
  expect(await screen.findByRole("button", { name: "Validate and connect" })).toBeTruthy();
  await user.click(screen.getByRole("button", { name: "Close" }));

  await connect(/^Cohere/);
  // No dialog is open by now, so the failure shows on the page, where the alert has a button for
  // trying again.
  save(Promise.reject(new Error("Enter a valid API key.")));
  const alert = within(await screen.findByRole("alert"));
  await user.click(alert.getByRole("button", { name: "Try again" }));
  // Trying again reads the list and sends no second save, so the alert goes although the key was
  // not accepted.
  await waitFor(() => expect(screen.queryByRole("alert")).toBeNull());
});

test("the window hears of a privacy change also after its section was left", async () => {
  const user = userEvent.setup();
  let answer = () => {};
  const fake = bridge();
  // Read while the sample answers stand, to have a complete state from which the changed one
  // differs in a single field.
  const state = await privacyBridge.getState();
  const changed = { ...state, localPrivateMode: true };
  fake.answer({
    "privacy.update": () =>
      new Promise((resolve) => {
        answer = () => resolve(changed);
      }),
  });
  const onChanged = vi.fn();
  const { unmount } = render(<PrivacyWorkspace state={state} onChanged={onChanged} />);
  await user.click(await screen.findByRole("switch", { name: "Stay on this device: Connected" }));
  // The section goes while its update is pending. The answer follows, and `onChanged` has to hear
  // of it although the component that asked is gone.
  unmount();
  answer();
  await waitFor(() => expect(onChanged).toHaveBeenCalledWith(changed));
});

test("privacy settings that were read before a sign-in don't replace the newer ones", async () => {
  const fake = bridge();
  const signedOut = {
    ...(await privacyBridge.getState()),
    cloudAvailable: false,
    cloudState: "signed-out",
  } as const;
  let answer = () => {};
  // From here a read stays open until `answer` is called, and it then brings the signed-out state.
  fake.answer({
    "privacy.getState": () =>
      new Promise((resolve) => {
        answer = () => resolve(signedOut);
      }),
  });
  const onChanged = vi.fn();
  const { rerender } = render(<PrivacyWorkspace state={signedOut} onChanged={onChanged} />);
  const signedIn = { ...signedOut, cloudAvailable: true, cloudState: "ready" } as const;
  // The newer state arrives as a prop while the first render's read is still open, so the old
  // answer comes last.
  rerender(<PrivacyWorkspace state={signedIn} onChanged={onChanged} />);
  // Waits until the late answer has been worked through. Without that, the check that nothing was
  // reported could pass merely by being too early.
  await act(async () => answer());
  expect(onChanged).not.toHaveBeenCalled();
  // The option is still enabled, so the section goes by the signed-in state that it was given
  // last.
  expect(screen.getByRole<HTMLButtonElement>("radio", { name: /^Private memory/ }).disabled).toBe(false);
});

test("an account that was not deleted or exported is not reported as such", async () => {
  const user = userEvent.setup();
  const nothing = { conversationsDeleted: 0, blobDeleteErrors: 0, remoteCleanupTasks: 0 };
  // Both calls succeed as calls and say in their fields that nothing was done. The export is not
  // canceled either, so it has to be told as a failure and not as the user's choice.
  bridge({
    "privacy.deleteAccount": () => ({
      ...nothing,
      deleted: false,
      localConversationsRetracted: 0,
      localCleanupErrors: 0,
    }),
    "privacy.exportAccount": () => ({ canceled: false, exported: false, bytes: 0 }),
  });
  render(<PrivacyWorkspace state={undefined} />);
  await user.type(await screen.findByLabelText("Type DELETE"), "DELETE");
  await user.click(screen.getByRole("button", { name: "Permanently delete account" }));
  expect((await screen.findByRole("alert")).textContent).toContain("was not deleted");
  await user.click(screen.getByRole("button", { name: "Export account" }));
  expect(await screen.findByText(/could not be saved/)).toBeTruthy();
  // The caret binds to "Saved" alone; "account deleted" would be found anywhere in a text.
  expect(screen.queryByText(/^Saved|account deleted/)).toBeNull();
});

test("the self-test does not pass while the local service is gone", async () => {
  bridge(sampleAnswers("offline"));
  render(<DiagnosticsSection />);
  // The catalog has cards marked ERROR whatever the test finds, so the selector leaves it out and
  // looks at the checks.
  expect(
    await screen.findByText("ERROR", { selector: ".card-grid:not(.diagnostics__catalog) .badge" }),
  ).toBeTruthy();
  // The verdict is in a `strong`, which tells it from the badges with the same word.
  expect(screen.getByText("WARN", { selector: "strong" })).toBeTruthy();
});

test("a damaged vault is named, with the way to get it back", async () => {
  bridge({
    "sync.getStatus": () => ({
      state: "offline",
      deviceCount: 1,
      transport: "none",
      damagedFiles: ["/v/1.json"],
    }),
  });
  // Both are rendered on the same answer: the vault page has to name the file and the way back,
  // the status bar that there is damage.
  render(
    <>
      <VaultContainers />
      <StatusBar privacyState={undefined} />
    </>,
  );
  expect((await screen.findByRole("alert")).textContent).toMatch(
    /pairing again brings it back.*\/v\/1\.json/,
  );
  await screen.findByText("A vault is damaged");
});

test("before a computer is lost or given away, each export says what it has not", async () => {
  const user = userEvent.setup();
  const getStatus: Answers["account.getStatus"] = () => ({
    ...{ state: "signed-in", persistence: "secure-store", message: "Signed in" },
    user: { email: "mara@harbour.example" },
  });
  bridge({ "account.getStatus": getStatus });
  render(<VaultKeys />);
  expect(await screen.findByText(/account's chats.* are in no export on this page/)).toBeTruthy();
  expect(await screen.findByText(/without an account: no export has them/)).toBeTruthy();
  // Several vaults have such a button, and the first will do.
  const [save] = await screen.findAllByRole("button", { name: "Export encrypted" });
  // A team's container looks like a second place for conversations, and its file would be somebody's only backup.
  expect(screen.getAllByText(/None of your conversations is in it/)).toHaveLength(2);
  await user.click(save as HTMLElement);
  expect((await screen.findByText(/^Saved to/)).textContent).toContain("write down this computer's");
});

test("a paired device says that a new one is to show the code", async () => {
  // An entry of the sample answers may be missing as far as its type goes, hence the call with
  // `?.` and the empty list in its place.
  const { devices } = (await sampleAnswers()["sync.listDevices"]?.(undefined)) ?? { devices: [] };
  // The count includes this device. With 1 it is alone and has to show its code to a device
  // already in use; with 2 it is paired, and the new device shows the code.
  for (const [count, advice] of [
    [1, /show a code here and type it on a device you already use/],
    [2, /show the code there and type it here/],
  ] as const) {
    bridge({ "sync.listDevices": () => ({ devices: devices.slice(0, count) }) });
    const { unmount } = render(<DevicesSection recoveryPhraseBackedUp />);
    await screen.findByText(/this device\)/);
    await screen.findByText(advice);
    // Two rounds share one document. If the first section stayed, the second round would find
    // "this device" twice and fail.
    unmount();
  }
});

test("a pairing code that counts no more is not shown as one", async () => {
  bridge();
  render(<DevicesSection recoveryPhraseBackedUp />);
  const show = await screen.findByRole("button", { name: "Show my pairing code" });
  // Fakes the clock once the button is there, and just these three, so promises and setTimeout run
  // as usual.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval", "Date"] });
  // Registered at once, so the real clock comes back even if an assertion below fails.
  onTestFinished(() => void vi.useRealTimers());
  show.click();
  await screen.findByText("1234 5678");
  // 10 * 60_000 is 600,000 ms, ten minutes, after which the code has to be gone. `act` lets React
  // draw what the interval changed.
  act(() => void vi.advanceTimersByTime(10 * 60_000));
  expect(screen.queryByText("1234 5678")).toBeNull();
  expect(screen.getByText(/Show a new one/)).toBeTruthy();
});

test("whoever removes a stolen computer reads that its account is still open there", async () => {
  const user = userEvent.setup();
  const fake = bridge();
  answerQuestions(() => true);
  render(<DevicesSection recoveryPhraseBackedUp />);
  await user.click(await screen.findByRole("button", { name: "Remove this device" }));
  const notice = await screen.findByText(/ was removed\./);
  // One confirmed click sends one request.
  expect(fake.sent("sync.revokeDevice")).toHaveLength(1);
  expect(notice.textContent).toContain("If it was stolen or lost, read below");
  // getByText throws when nothing matches, so this line is a check without an expect.
  screen.getByText(/does not sign it out of your account.*Security and devices.*beside each browser/);
});

test("whoever asks on others' keys reads that a team's budget can stop them all the same", async () => {
  // Taken from the samples first, because the answer below wraps it and replaces nothing but the
  // budget.
  const dashboard = sampleAnswers()["system.getUsageDashboard"];
  bridge({
    "system.getUsageDashboard": async (params) => ({
      ...(await (dashboard as NonNullable<typeof dashboard>)(params)),
      budget: { mode: "shared keys", blocked: false },
    }),
  });
  render(<UsageSection />);
  // `blocked` is false in the answer, so the text has to warn before the budget has stopped
  // anything.
  await screen.findByText(/^A team's budget, which can stop questions/);
});

test("who adds a vendor key reads whom it answers", async () => {
  bridge();
  render(<ConnectionsWorkspace />);
  await screen.findByText(/whichever account is signed in/);
});
