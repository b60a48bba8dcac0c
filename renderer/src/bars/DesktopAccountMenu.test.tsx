/*
 * Draws the account menu over a fake bridge and checks when it reports a change of account, what a
 * sign-out asks and says first, and what becomes of typed texts when users take turns. The tests
 * change the status that the fake answers with, then emit `system.statusChanged`, and wait until
 * the menu shows the new label. The note and the composer's draft live outside the menu, so they
 * outlast its unmounting and have to be emptied between tests.
 */
import { act, render, renderHook, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { answerQuestions } from "../../dev/answerQuestions.ts";
import { createFakeBridge } from "../../dev/fakeBridge.ts";
import { ACCOUNT_UNREACHABLE, type AccountStatus } from "../lib/bridge/index.ts";
import { onLeaving } from "../lib/chatDraft.ts";
import { restoreKeptTexts } from "../lib/keptTexts.ts";
import { useKept } from "../lib/useKept.ts";
import { composerDraft } from "../workspaces/chat/draft.ts";
import { DesktopAccountMenu } from "./DesktopAccountMenu.tsx";

afterEach(() => {
  // Other files of this worker share the composer.
  composerDraft.set("");
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
});

test("an account is left by its user's sign-out, and not while the local service is away", async () => {
  const signedIn = {
    state: "signed-in",
    persistence: "secure-store",
    message: "So it is.",
    user: { name: "Ada" },
  } as const;
  // The fake's answer reads this variable at each call, so a new value is enough to change the
  // account.
  let status: AccountStatus = signedIn;
  const fake = createFakeBridge({ "account.getStatus": () => status });
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  const onAccountChanged = vi.fn();
  render(<DesktopAccountMenu onAccountChanged={onAccountChanged} />);
  // The status has to be set before the event, since the menu asks for it in response.
  const turnTo = async (next: AccountStatus, label: string) => {
    status = next;
    act(() => fake.emit("system.statusChanged", {}));
    await screen.findByText(label);
  };
  await screen.findByText("Ada");
  // Forgets what the first load may have reported, so that only the changes below count.
  onAccountChanged.mockClear();
  // Ada is away and back again without a report, because an unreachable service doesn't mean that
  // she has left. Only the signed-out state below is reported, and once.
  await turnTo(ACCOUNT_UNREACHABLE, "Offline");
  await turnTo(signedIn, "Ada");
  expect(onAccountChanged).not.toHaveBeenCalled();
  await turnTo({ state: "signed-out", persistence: "none", message: "So it is." }, "Sign in");
  expect(onAccountChanged).toHaveBeenCalledOnce();
});

// Other files of this worker may have left a chat open, which would ask too.
beforeEach(() => void onLeaving(async () => true));

test("whoever signs out while their agent works is asked first", async () => {
  const status: AccountStatus = {
    state: "signed-in",
    persistence: "secure-store",
    message: "So it is.",
    user: { name: "Ada" },
  };
  // A run that is still going is what makes the sign-out ask.
  const run = { runId: "r1", agentId: "a", status: "running" };
  const fake = createFakeBridge({
    "account.getStatus": () => status,
    "agents.deviceRuns": () => ({ runs: [run] }),
    "account.signOut": () => ({ signedOut: true }),
  });
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  render(<DesktopAccountMenu onAccountChanged={() => {}} />);
  await userEvent.click(await screen.findByRole("button", { name: "Ada" }));
  // The first question is answered with no, each later one with yes.
  const asked = vi.fn().mockReturnValueOnce(false).mockReturnValue(true);
  answerQuestions(asked);
  // The number stands for the sign-outs expected after each press: the first press asks once and
  // sends none, the second asks again and sends one. The menu is still open for the second press,
  // as a refusal leaves it there.
  for (const signOuts of [0, 1]) {
    await userEvent.click(screen.getByRole("button", { name: "Sign out on this device" }));
    await vi.waitFor(() => expect(asked).toHaveBeenCalledTimes(signOuts + 1));
    await vi.waitFor(() => expect(fake.sent("account.signOut")).toHaveLength(signOuts));
  }
});

const signedIn = (email: string): AccountStatus => ({
  ...{ state: "signed-in", persistence: "secure-store", message: "So it is.", user: { email } },
});
const signedOut: AccountStatus = { state: "signed-out", persistence: "none", message: "So it is." };

/** The window of whoever writes a note there. */
async function openWindow(email: string) {
  await restoreKeptTexts();
  let status = signedIn(email);
  const fake = createFakeBridge({
    "account.getStatus": () => status,
    "agents.deviceRuns": () => ({ runs: [] }),
    "account.signOut": () => {
      // From here on the fake tells of nobody signed in, as it would after a real sign-out.
      status = signedOut;
      return { signedOut: true };
    },
  });
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  // `result` is a live holder: `note.current` has to be read anew after each change, as the tests
  // do. The note is drawn apart from the menu, so it shows what the menu's changes of account do
  // to texts elsewhere in the window.
  const note = renderHook(() => useKept<string>("note for a room", "")).result;
  const type = (text: string) => act(() => note.current[1](text));
  // Empties what an earlier test may have left in the note.
  type("");
  const draw = () => render(<DesktopAccountMenu onAccountChanged={() => {}} />);
  let menu = draw();
  await screen.findByRole("button", { name: email });
  return {
    note,
    type,
    async turnTo(next: AccountStatus) {
      status = next;
      act(() => fake.emit("system.statusChanged", {}));
      await screen.findByRole("button", { name: next.user?.email ?? "Sign in" });
    },
    // Replaces only the menu, which loses what it remembered of the last user; the note stays
    // drawn, and its text with it.
    startAnew() {
      menu.unmount();
      menu = draw();
    },
  };
}

test("what somebody has typed waits for them, and the next user of the window doesn't read it", async () => {
  const { note, type, turnTo } = await openWindow("ada@example.org");
  await userEvent.click(screen.getByRole("button", { name: "ada@example.org" }));
  type("Don't tell Ben");
  await userEvent.click(screen.getByRole("button", { name: "Sign out on this device" }));
  // The note is emptied by the sign-out itself, before anyone else has signed in.
  await vi.waitFor(() => expect(note.current[0]).toBe(""));
  await turnTo(signedIn("ben@example.org"));
  type("Ben's own");
  // His session ends by itself.
  await turnTo(signedOut);
  await turnTo(signedIn("ada@example.org"));
  // Ada finds her own text again, and not the one that Ben typed in between.
  await vi.waitFor(() => expect(note.current[0]).toBe("Don't tell Ben"));
});

test("what a session that ended by itself has left waits too, also over a new start and in a chat that nobody has opened", async () => {
  const { note, type, turnTo, startAnew } = await openWindow("dora@example.org");
  type("Dora's note");
  // No chat is drawn in this test, so the draft has to be put away and brought back without one.
  act(() => composerDraft.set("Dora's question"));
  await turnTo(signedOut);
  // Unlike a sign-out by the user, a session that ends by itself leaves the texts where they are.
  expect([note.current[0], composerDraft.get()]).toEqual(["Dora's note", "Dora's question"]);
  startAnew();
  await screen.findByRole("button", { name: "Sign in" });
  await turnTo(signedIn("emil@example.org"));
  // They go only when somebody else signs in. The new menu never saw Dora signed in, and still her
  // texts don't pass to Emil.
  await vi.waitFor(() => expect([note.current[0], composerDraft.get()]).toEqual(["", ""]));
  await turnTo(signedOut);
  // Whoever types before the sign-in goes on with it.
  type("Finn's note");
  await turnTo(signedIn("finn@example.org"));
  // The text was typed while nobody was signed in, so it belongs to whoever signs in next.
  expect(note.current[0]).toBe("Finn's note");
  type("");
  await turnTo(signedOut);
  await turnTo(signedIn("dora@example.org"));
  await vi.waitFor(() =>
    expect([note.current[0], composerDraft.get()]).toEqual(["Dora's note", "Dora's question"]),
  );
});

test("a sign-out says first what it leaves open on this computer", async () => {
  const fake = createFakeBridge({ "account.getStatus": () => signedIn("ada@example.org") });
  Object.assign(globalThis, { corvaneDesktop: fake.bridge });
  render(<DesktopAccountMenu onAccountChanged={() => {}} />);
  await userEvent.click(await screen.findByRole("button", { name: "ada@example.org" }));
  // The note stands in the opened menu before the sign-out is pressed. `getByText` throws if it is
  // missing, so no `expect` is needed.
  screen.getByText(/sign out in its browser too/);
});
