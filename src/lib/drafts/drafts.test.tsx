/** Drafts on this device and forms over stored records, with the real service. */
import { screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import type { ComponentType } from "react";
import { expect, test } from "vitest";
import { register } from "#service/testing/testCloud.ts";
import { press } from "#tests/press.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import DlpAdmin from "../../pages/admin/DlpAdmin.tsx";
import { Comments } from "../../pages/catalogue/marketplace/Comments.tsx";
import { PromptTestDialog } from "../../pages/catalogue/prompts/PromptTestDialog.tsx";
import Compare from "../../pages/chat/Compare.tsx";
import Debate from "../../pages/chat/Debate.tsx";
import Review from "../../pages/chat/Review.tsx";
import { startChat } from "../../pages/chat/testing/chatPage.tsx";
import { PasteTab } from "../../pages/history/import/PasteTab.tsx";
import { CreateProjectDialog } from "../../pages/history/projects/CreateProjectDialog.tsx";
import { AddSourceDialog } from "../../pages/history/sources/AddSourceDialog.tsx";
import { RememberThis } from "../../pages/memory/home/RememberThis.tsx";
import { QuickCapture } from "../../pages/memory/library/QuickCapture.tsx";
import { PrivateAsidePanel } from "../../pages/people/rooms/PrivateAsidePanel.tsx";
import { FavoritesManager } from "../../pages/settings/chat/FavoritesManager.tsx";
import { AiPreferencesForm } from "../../pages/settings/context/AiPreferencesForm.tsx";
import { GuidelinesEditor } from "../../pages/settings/context/GuidelinesEditor.tsx";
import { NotificationsSection } from "../../pages/settings/notifications/NotificationsSection.tsx";
import { SyncSettingsSection } from "../../pages/settings/storage/SyncSettingsSection.tsx";
import BudgetSettings from "../../pages/usage/BudgetSettings.tsx";
import { Connections } from "../../pages/work/setup/Connections.tsx";
import { FormEditor } from "../../pages/work/setup/RequestForms.tsx";
import { Workflows } from "../../pages/work/setup/Workflows.tsx";
import { ENCRYPTION_KEY_CHANGED } from "../crypto/contentKey.ts";
import { isDeviceKeyStoreAvailable, transact } from "../crypto/deviceKeyStore.ts";
import { putInOutbox } from "../history/outbox.ts";
import { signOutByHand } from "../signOut.ts";
import { authStore } from "../stores/auth.ts";
import { draftStore, isWritingDrafts, keepDraft, readDraft, whenDraftsLoaded } from "./draftStore.ts";

/**
 * The table of forms below renders each entry without props, so the required callback is filled in
 * here with one that does nothing.
 */
const AiPreferences = () => <AiPreferencesForm onTelemetryCleared={() => {}} />;

/**
 * Reads the rows straight from the device's store, past `draftStore`, so that a test sees what is
 * really on the disk. In the order of keys `;` comes right after `:`, so this range takes in the
 * keys that begin with `draft:` and leaves out others, such as those under `outbox:`.
 */
const storedDrafts = () =>
  transact<{ name: string; accountId: string; tab: string }[]>("readonly", (store) =>
    store.getAll(IDBKeyRange.bound("draft:", "draft;")),
  );

/** What a reload leaves: nothing in memory, all on the device. Whoever leaves while a draft is written is asked. */
async function reload(): Promise<void> {
  // A draft that is still being written would be missing on the device once the memory is emptied,
  // and the test would then fail now and then.
  await waitFor(() => expect(isWritingDrafts()).toBe(false));
  // Empties the memory directly. `keepDraft` with undefined would mean that the user has thrown
  // the draft away, and its stored row has to outlive this step.
  draftStore.setState({ byName: new Map() });
  // Stands in for the start of a page: on this event the drafts are read from the device again,
  // and `whenDraftsLoaded` waits for that reading. The event has to come after the memory is
  // emptied, or an old value could pass for one that was read.
  window.dispatchEvent(new Event(ENCRYPTION_KEY_CHANGED));
  await whenDraftsLoaded();
}

test("a draft outlasts a reload, lies encrypted on the device, and goes with a sign-out by hand", async () => {
  await startTestService();
  expect(isDeviceKeyStoreAvailable()).toBe(true);
  keepDraft("letter", "Dear harbour master");
  keepDraft("year", "2026");
  keepDraft("secret", "never on the disk", { onDevice: false });
  // The rows come in the order of their keys, so `letter` stands before `year`. An array has to
  // match in length too, which also shows that `secret` was not written.
  await waitFor(async () =>
    expect(await storedDrafts()).toMatchObject([{ name: "letter" }, { name: "year" }]),
  );
  // The name of a draft is readable in its row, its text is not.
  expect(JSON.stringify(await storedDrafts())).not.toContain("harbour");

  await reload();
  const read = ["letter", "year", "secret"].map(readDraft);
  // `secret` was held in memory alone, so it is undefined after the reload while the other two are
  // back.
  expect(read).toEqual(["Dear harbour master", "2026", undefined]);

  await signOutByHand();
  // Both places have to be empty, the memory and the disk. The rows may go a moment after the
  // sign-out returns, hence the wait.
  await waitFor(async () => expect([readDraft("letter"), await storedDrafts()]).toEqual([undefined, []]));
});

test("with end-to-end encryption, too, a text that looks like data comes back as it was typed", async () => {
  await startTestService();
  authStore.getState().setUser({ ...authStore.getState().user, encryption_mode: "private" });
  // If reading a draft parsed whatever looks like JSON, `2026` would come back as a number and the
  // berths as an object. The plain letter is there for the opposite case, a text that can't be
  // parsed at all.
  const typed = { year: "2026", review: '{"berths":[4,7]}', letter: "Dear harbour master" };
  for (const [name, text] of Object.entries(typed)) keepDraft(name, text);
  await reload();
  expect(Object.keys(typed).map(readDraft)).toEqual(Object.values(typed));
});

test("what another tab has left stays there until it is changed here, as the browser may bring that tab back", async () => {
  await startTestService();
  keepDraft("letter", "Dear harbour master");
  await waitFor(async () => expect(await storedDrafts()).toHaveLength(1));
  // The row is copied whole, encrypted text included, and only its `tab` is changed. No tab called
  // `other` holds a lock, so it counts as closed.
  const left = { ...(await storedDrafts())[0], tab: "other" };
  // This tab's own row has to go first. Otherwise the letter could be read from that one, and the
  // test would say nothing about the other tab's row.
  await transact("readwrite", (store) => store.delete(IDBKeyRange.bound("draft:", "draft;")));
  // The key names the account, the draft and the tab, in this order, and its last part has to
  // agree with the `tab` in the row.
  await transact("readwrite", (store) => store.put(left, `draft:${left.accountId}:letter:other`));

  await reload();
  expect(readDraft("letter")).toBe("Dear harbour master");
  // Reading alone moves nothing: the row still belongs to the other tab and was not copied to this
  // one.
  expect(await storedDrafts()).toMatchObject([{ tab: "other" }]);
  keepDraft("letter", "Dear Ms Berg");
  // A list of exactly one `false` says two things: the other tab's row is gone, and a single row
  // of this tab has taken its place.
  await waitFor(async () =>
    expect((await storedDrafts()).map(({ tab }) => tab === "other")).toEqual([false]),
  );
});

test("a long turn that is on its way to the disk during a sign-out by hand does not stay there", async () => {
  await startTestService();
  // Six characters 500,000 times make a text of three million, so that the work on it is still
  // going on when the sign-out begins.
  const messages = [{ role: "user", content: "Long. ".repeat(500_000) }];
  // Not awaited on purpose, as the sign-out has to overtake it.
  const keeping = putInOutbox("turn", "chat", { from: 0, messages, projectId: undefined });
  await signOutByHand();
  // Only after this write has ended does an empty store prove something. Before that, the turn
  // might just not have arrived yet.
  await keeping;
  await waitFor(async () => {
    const names = await transact("readonly", (store) => store.getAllKeys());
    expect(names.filter((name) => String(name).startsWith("outbox:"))).toEqual([]);
  });
});

test("another account neither sees a draft nor leaves it on the device", async () => {
  const { cloud, signInAs } = await startTestService();
  keepDraft("letter", "Dear harbour master");
  await waitFor(async () => expect(await storedDrafts()).toHaveLength(1));
  // Signs in over the first account, with no sign-out by hand in between, so the change of account
  // alone has to clear the drafts.
  await signInAs(await register(cloud, "ben@example.org"));
  await waitFor(async () => expect(await storedDrafts()).toHaveLength(0));
  expect(readDraft("letter")).toBeUndefined();
});

/** Where people write at length, each with the name of its field. */
test.each<[place: string, Page: ComponentType, field: string]>([
  ["a comparison", Compare, "Prompt"],
  ["a debate", Debate, "Question"],
  ["a debate's limits", Debate, "Cost ceiling"],
  ["a review", Review, "Text to review"],
  ["a new memory", () => <RememberThis onSaved={() => {}} />, "Memory assertion"],
  ["a quick note", () => <QuickCapture onCaptured={() => {}} />, "Content to capture"],
  ["a comment", () => <Comments address={{ slug: "tide", version: "1.0.0" }} />, "Comment"],
  ["a pasted conversation", () => <PasteTab unlock={async () => true} onSaved={() => {}} />, "Content"],
  ["a new source", () => <AddSourceDialog onClose={() => {}} onAdded={() => {}} />, "URL"],
  ["a question about a room", () => <PrivateAsidePanel roomId="harbour" entries={[]} />, "Ask privately"],
  ["the deny list", DlpAdmin, "Custom deny list"],
  ["a pattern that is not added yet", DlpAdmin, "ID"],
  ["a new project", () => <CreateProjectDialog onClose={() => {}} />, "Project name"],
  ["a request form", () => <FormEditor projectId="farm" onCreated={() => {}} />, "Form name"],
  ["a workflow", () => <Workflows projectId="farm" onNotice={() => {}} />, "What needs to happen"],
  ["a connection", () => <Connections projectId="farm" onNotice={() => {}} />, "Owner"],
  [
    "a trial of a prompt",
    () => <PromptTestDialog slug="tide" onClose={() => {}} onGraded={() => {}} />,
    "Sample",
  ],
])("what is typed into %s outlasts another page and a reload", async (_place, Page, field) => {
  await startTestService();
  const first = renderPage(<Page />);
  // In one piece, so that the one stored draft holds all of it.
  await userEvent.click(await screen.findByLabelText(new RegExp(`^${field}`)));
  await userEvent.paste("Harbour");
  await waitFor(async () => expect(await storedDrafts()).toHaveLength(1));
  // The first page has to be gone before the reload, so that the text can't survive in a field
  // that is still mounted.
  first.unmount();
  await reload();
  renderPage(<Page />);
  // The name is matched at its start only, as a label may go on after it. `value` is read as a
  // property, which inputs and text areas both have.
  expect(await screen.findByLabelText(new RegExp(`^${field}`))).toHaveProperty("value", "Harbour");
});

test("an unsent question that comes back after a reload says that its photograph is gone", async () => {
  const chat = await startChat();
  const page = chat.open();
  const photograph = new File(["a form"], "image.jpg", { type: "image/jpeg" });
  await chat.user.upload(document.querySelector("[type=file]") as HTMLElement, photograph);
  // The page may leave only after the photograph is attached, or there would be no file to report
  // as gone.
  await screen.findByText(/^image\.jpg/);
  await chat.type("Until when do they need this?");
  page.unmount();
  await reload();
  chat.open();
  // The text is kept as a draft and comes back by itself; the file is not, so the notice below
  // gives only the number of files.
  await waitFor(() => expect(chat.box().value).toBe("Until when do they need this?"));
  await screen.findByText(/1 attached file went with it/);
});

test("what several models have answered outlasts a reload", async () => {
  const service = await startTestService();
  service.addVendorKeys("openai");
  const page = renderPage(<Compare />);
  await userEvent.type(screen.getByLabelText("Prompt"), "Which is taller?");
  await press("Run compare");
  await screen.findByRole("heading", { name: "Per-model responses" });
  page.unmount();
  // Looks for the result among the rows and does not count them, as the typed prompt may have a
  // draft of its own.
  await waitFor(async () =>
    expect(await storedDrafts()).toContainEqual(expect.objectContaining({ name: "compare:result" })),
  );
  await reload();
  renderPage(<Compare />);
  // Nobody has pressed “Run compare” on this second page, so the heading can only come from the
  // stored result.
  await screen.findByRole("heading", { name: "Per-model responses" });
});

const PREFERENCES = "/v1/account/preferences";
const GUIDELINES = "/v1/rooms/users/me/guidelines";
const SPEND_LIMITS = "/v1/account/spend-limits";
const DLP = "/v1/dlp";
const NOTIFICATIONS = "/v1/account/notification-prefs";
/**
 * Starts at 21:00, while the form's own quiet hours start at 22:00. By that hour the conflict test
 * below tells whose value was stored.
 */
const QUIET = { enabled: true, start: "21:00", end: "06:00", tz: "UTC" };

/** Each form is open while another device changes `elsewhere`; then `here` is changed and saved. */
test.each<[path: string, Form: ComponentType, elsewhere: object, here: () => Promise<unknown>, both: object]>(
  [
    [
      PREFERENCES,
      AiPreferences,
      { system_prompt: "Answer in French.", prompt_defaults: { showCost: false } },
      async () => {
        // `response_style` is a field of its own, but `applyMemory` lies in `prompt_defaults`,
        // where the other device has changed `showCost`. Both have to survive within that one
        // object.
        await press(/^Detailed/, "radio");
        await press("Inject saved memory facts", "switch");
        await press("Save preferences");
      },
      {
        system_prompt: "Answer in French.",
        response_style: "detailed",
        prompt_defaults: { showCost: false, applyMemory: false },
      },
    ],
    [
      PREFERENCES,
      FavoritesManager,
      { favorite_vendors: ["anthropic"] },
      () => press("Favorite OpenAI", "checkbox"),
      { favorite_vendors: ["anthropic", "openai"] },
    ],
    [
      GUIDELINES,
      GuidelinesEditor,
      { body: { free_text: { vision: "A green harbour" } } },
      async () => {
        await userEvent.type(await screen.findByLabelText(/^Hobbies/), "Sailing");
        await press("Save guidelines");
      },
      { body: { free_text: { vision: "A green harbour", hobbies: "Sailing" } } },
    ],
    [
      NOTIFICATIONS,
      NotificationsSection,
      { tiers: { activity: { enabled: false } } },
      async () => {
        await press("Enable quiet hours", "switch");
        await press("Save preferences");
      },
      { tiers: { activity: { enabled: false } }, quiet_hours: { enabled: true } },
    ],
    [
      "/v1/sync/settings",
      SyncSettingsSection,
      { interval: 60_000 },
      async () => {
        await userEvent.type(await screen.findByLabelText("Backup folder"), "/backup");
        await press("Save changes");
      },
      { interval: 60_000, localStoragePath: "/backup" },
    ],
    [
      SPEND_LIMITS,
      BudgetSettings,
      { per_day_usd: 3 },
      async () => {
        // The dollar sign is typed on purpose: the account has to end up with the number 20.
        await userEvent.type(await screen.findByLabelText("Per month, in US dollars"), "$20");
        await press("Save limits");
      },
      { per_message_usd: null, per_day_usd: 3, per_month_usd: 20 },
    ],
    [
      DLP,
      DlpAdmin,
      { tiers: ["regex", "custom"], customDenylist: ["Heron"] },
      async () => {
        await userEvent.type(await screen.findByPlaceholderText(/^ID/), "staff");
        // The Enter at the end adds the pattern to the list. Until then it is only typed text,
        // which the settings would not include.
        await userEvent.type(screen.getByPlaceholderText(/^Regex/), "E\\d+{Enter}");
        await press("Save settings");
      },
      {
        profile: {
          tiers: ["regex", "custom"],
          customDenylist: ["Heron"],
          customPatterns: [{ id: "staff" }],
        },
      },
    ],
  ],
)("a form over %s keeps what another device saved", async (path, Form, elsewhere, here, both) => {
  const { account } = await startTestService();
  renderPage(<Form />);
  // The form has to hold the old record before the other device saves. If it loaded afterwards, it
  // would start from the new values and there would be nothing to merge.
  await waitFor(() => expect(screen.queryByText(/^Loading/)).toBeNull());
  const isPatched = path === NOTIFICATIONS || path === "/v1/sync/settings";
  // The account takes changes to these records by different methods: PUT for spend limits and the
  // deny list, PATCH for notifications and sync, POST for the rest.
  const save = path === SPEND_LIMITS || path === DLP ? account.put : isPatched ? account.patch : account.post;
  // If this change were refused, the form would be the only one to save, and a failure further
  // down would point to the wrong place.
  expect((await save(path, elsewhere)).status).toBe(200);
  await here();
  await waitFor(async () => expect((await account.get(path)).body).toMatchObject(both));
});

test("what is typed while a save is under way stays, and is saved by the next one", async () => {
  const { account, hold } = await startTestService();
  renderPage(<GuidelinesEditor />);
  const hobbies = await screen.findByLabelText(/^Hobbies/);
  await userEvent.type(hobbies, "Sailing");
  // Holds back the answer to the save, so that the typing below surely falls between the request
  // and its answer.
  const answer = hold(`POST ${GUIDELINES}`);
  await press("Save guidelines");
  await userEvent.type(hobbies, " and chess");
  answer();
  // The button goes by this name once the first save is through, and pressing it saves again. That
  // second save carries the words typed meanwhile.
  await press("Saved!");
  expect(hobbies).toHaveProperty("value", "Sailing and chess");
  await waitFor(async () =>
    expect((await account.get(GUIDELINES)).body.body.free_text.hobbies).toBe("Sailing and chess"),
  );
});

test("when both changed the same field, the later one chooses", async () => {
  const { account } = await startTestService();
  renderPage(<NotificationsSection />);
  await press("Enable quiet hours", "switch");
  // Comes after the switch was pressed, so the form's change began from the older quiet hours and
  // both sides have now changed the same field.
  await account.patch(NOTIFICATIONS, { quiet_hours: QUIET });
  await press("Save preferences");
  await screen.findByText(/^This was changed elsewhere/);
  // The refused save must have left the other device's hours untouched until the user has chosen.
  expect((await account.get(NOTIFICATIONS)).body.quiet_hours).toEqual(QUIET);
  // In `useRecordForm` this sends the same fields again, now with the stored values from the
  // refusal as their base, so the account no longer sees a change that the user doesn't know of.
  await press("Keep mine");
  await waitFor(async () =>
    expect((await account.get(NOTIFICATIONS)).body.quiet_hours).toMatchObject({ start: "22:00" }),
  );
});

test.each(["Keep mine", "Use the other"])("“%s” leaves what else was saved elsewhere", async (choice) => {
  const { account } = await startTestService();
  renderPage(<BudgetSettings />);
  await userEvent.type(await screen.findByLabelText("Per day, in US dollars"), "7");
  // Only the daily limit is in conflict, 7 here against 3 there. The monthly 20 was not touched in
  // this form.
  await account.put(SPEND_LIMITS, { per_day_usd: 3, per_month_usd: 20 });
  await press("Save limits");
  await press(choice);
  // Waits for the save that follows the choice, so the account can be read right after it.
  await press("Saved!");
  // “Keep mine” gives 7 and 20, “Use the other” 3 and 20: the choice settles the daily limit and
  // must not reset the monthly one.
  expect((await account.get(SPEND_LIMITS)).body).toMatchObject({
    per_day_usd: choice === "Keep mine" ? 7 : 3,
    per_month_usd: 20,
  });
});
