/*
 * Ends sessions through rendered pages and through direct calls, against a test service, then
 * looks at what is left in browser storage, in the device's key store and in `authStore`.
 * `holdTab` keeps a save open until its returned function is called, which catches a sign-out
 * while it still waits. What would outlast a test, such as a hold or a lost connection, is undone
 * in `onTestFinished`.
 */
import { screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test } from "vitest";
import { register } from "#service/testing/testCloud.ts";
import { press } from "#tests/press.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { checkSessionAtBoot } from "../app/bootSession.tsx";
import { AccountMenu } from "../app/shell/AccountMenu.tsx";
import { DevicesTab } from "../pages/settings/account/DevicesTab.tsx";
import { DataAndAccount } from "../pages/settings/data/DataAndAccount.tsx";
import { connectionStore, trustConnection } from "./api/connection.ts";
import { FORGETTING_KEY, isSigningOut } from "./api/endSession.ts";
import { loadDeviceWrappedKey, transact } from "./crypto/deviceKeyStore.ts";
import { keepDraft } from "./drafts/draftStore.ts";
import { holdTab } from "./drafts/holdTab.ts";
import { listOutbox, putInOutbox } from "./history/outbox.ts";
import { finishSaving } from "./signOut.ts";
import { authStore } from "./stores/auth.ts";

/**
 * `;` is the character right after `:`, so the range takes in the keys that begin with "draft:",
 * such as "draft:x", but not "drafts".
 */
const storedDrafts = () =>
  transact("readonly", (store) => store.getAllKeys(IDBKeyRange.bound("draft:", "draft;")));

test("a deleted account leaves nothing here, and the next start knows should the page be left before", async () => {
  await startTestService();
  keepDraft("letter", "Dear harbour master");
  // The draft reaches the disk some time after `keepDraft`. Without this wait, the empty list at
  // the end could mean that it was never written.
  await waitFor(async () => expect(await storedDrafts()).toHaveLength(1));
  const marks: (string | null)[] = [];
  onTestFinished(
    authStore.subscribe(({ isLoggedIn }) => {
      // Subscribers run during the state change itself, so this reads the mark at the moment the
      // session ends, before `forgetAccount` removes it.
      if (!isLoggedIn) marks.push(localStorage.getItem(FORGETTING_KEY));
    }),
  );

  renderPage(<DataAndAccount />);
  await userEvent.type(screen.getByPlaceholderText("DELETE"), "DELETE");
  await press("Permanently delete my account");
  await waitFor(() => expect(marks[0]).toBe("1"));
  // `forgetAccount` removes its mark last, after the drafts are cleared, so once storage is empty
  // the drafts need no wait of their own.
  await waitFor(() => expect({ ...localStorage }).toEqual({}));
  expect(await storedDrafts()).toEqual([]);
});

test.each([
  [
    "the menu",
    () => <AccountMenu onNavigate={() => {}} />,
    async () => {
      await press(/^Account menu/);
      await press("Sign out", "menuitem");
    },
  ],
  [
    "the list of devices",
    DevicesTab,
    async () => {
      await press("Remove");
      await userEvent.click(within(await screen.findByRole("alertdialog")).getByText("Remove"));
    },
  ],
])("an answer that is still being saved arrives before %s ends the session", async (_, Page, signOut) => {
  const { requests } = await startTestService();
  const isSignedIn = () => authStore.getState().isLoggedIn;
  const endSave = holdTab();
  renderPage(<Page />);
  await signOut();
  // `finishSaving` stores its marks before it begins to wait, so the sign-out is under way while
  // the user is still signed in.
  expect([isSignedIn(), isSigningOut()]).toEqual([true, true]);
  expect(requests.filter((request) => request.startsWith("DELETE"))).toEqual([]);
  endSave();
  await waitFor(() => expect(isSignedIn()).toBe(false));
});

test("without a connection, signing out asks before an answer is gone that is not saved yet", async () => {
  await startTestService();
  // With a user's message alone, `losesAnswers` finds no answer in an entry that opens. The
  // question here has to come from the lost connection.
  const messages = [{ role: "user", content: "A verse about rain" }];
  await putInOutbox("turn", "chat", { from: 0, messages, projectId: undefined });
  connectionStore.setState({ isLost: true });
  onTestFinished(trustConnection);
  renderPage(<AccountMenu onNavigate={() => {}} />);
  const signOut = async (answer: string) => {
    await press(/^Account menu/);
    await press("Sign out", "menuitem");
    await userEvent.click(within(await screen.findByRole("alertdialog")).getByText(answer));
  };
  await signOut("Cancel");
  expect([authStore.getState().isLoggedIn, (await listOutbox()).length]).toEqual([true, 1]);
  await signOut("Sign out");
  await waitFor(() => expect(authStore.getState().isLoggedIn).toBe(false));
});

test("signing out asks before an answer is gone that the service has no room for", async () => {
  await startTestService();
  // The assistant's message is what makes `losesAnswers` true, even while the connection holds.
  const messages = ["user", "assistant"].map((role) => ({ role, content: "A verse about rain" }));
  await putInOutbox("turn", "chat", { from: 0, messages, projectId: undefined });
  renderPage(<AccountMenu onNavigate={() => {}} />);
  await press(/^Account menu/);
  await press("Sign out", "menuitem");
  await userEvent.click(within(await screen.findByRole("alertdialog")).getByText("Cancel"));
  expect([authStore.getState().isLoggedIn, isSigningOut()]).toEqual([true, false]);
});

test("a sign-out that waits ends with its page, but not the session of whoever signs in meanwhile", async () => {
  const service = await startTestService();
  const endSave = holdTab();
  onTestFinished(endSave);
  const isSignedIn = () => authStore.getState().isLoggedIn;
  // Not awaited, since the hold is still on. The account is noted before the first pause, so the
  // sign-in below counts as a change and ends the wait with false.
  const waiting = finishSaving();
  await service.signInAs(await register(service.cloud, "ben@example.org"));
  expect([await waiting, isSignedIn()]).toEqual([false, true]);
  void finishSaving();
  // The listener is in place before `finishSaving` first pauses, and `logout` clears the user
  // without waiting for anything, so the next line can check at once.
  window.dispatchEvent(new Event("pagehide"));
  expect(isSignedIn()).toBe(false);
});

test("a sign-out that the service has no room for is sent again", async () => {
  const service = await startTestService();
  const signOuts = () => service.requests.filter((request) => request.endsWith("/auth/logout")).length;
  const makeRoom = ["/v1/auth/logout", "/auth/logout"].map((path) => service.fail(`POST ${path}`, 429));
  await authStore.getState().logout();
  await waitFor(() => expect(signOuts()).toBe(2));
  for (const goOn of makeRoom) goOn();
  // The event is sent again at each try, so the test does not depend on when the sign-out begins
  // to listen. A count above 2 then shows a further request after the refused ones.
  await waitFor(() => {
    window.dispatchEvent(new Event("online"));
    expect(isSigningOut()).toBe(false);
  });
  expect(signOuts()).toBeGreaterThan(2);
});

test("what a sign-out left undone does not take the next session's key and texts", async () => {
  // Stands for a `forgetAccount` that was cut short, as it removes this key in its last step.
  localStorage.setItem(FORGETTING_KEY, "1");
  await startTestService();
  keepDraft("letter", "Dear harbour master");
  await waitFor(async () => expect(await storedDrafts()).toHaveLength(1));
  // Another tab opens, and does not know yet who is signed in.
  authStore.setState({ user: null, isLoggedIn: false });
  checkSessionAtBoot("/login");
  await waitFor(() => expect(localStorage.getItem(FORGETTING_KEY)).toBeNull());
  expect(await loadDeviceWrappedKey()).not.toBeNull();
  expect(await storedDrafts()).toHaveLength(1);
});
