/** The sections against the real service: what they save, and what they do when a load or a save fails. */

import { fireEvent, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { TOTP } from "otpauth";
import { expect, onTestFinished, test, vi } from "vitest";
import { GPT } from "#node/vendors/testing/sampleModels.ts";
import { press } from "#tests/press.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { authStore } from "../../lib/stores/auth.ts";
import { buildThemeTokens, checkTheme, NEW_DRAFT } from "../../theme/index.ts";
import AnswerModel from "./AnswerModel.tsx";
import { AccountTab } from "./account/AccountTab.tsx";
import { DevicesTab } from "./account/DevicesTab.tsx";
import { SecuritySection } from "./account/SecuritySection.tsx";
import { checkAccentContrast } from "./appearance/accentContrast.ts";
import ChatDefaults from "./ChatDefaults.tsx";
import { FavoritesManager } from "./chat/FavoritesManager.tsx";
import { AiPreferencesForm } from "./context/AiPreferencesForm.tsx";
import { GuidelinesEditor } from "./context/GuidelinesEditor.tsx";
import Developer from "./Developer.tsx";
import MemoryContext from "./MemoryContext.tsx";
import { NotificationsSection } from "./notifications/NotificationsSection.tsx";
import { TelegramCard } from "./notifications/TelegramCard.tsx";
import PrivacyPage from "./PrivacyPage.tsx";
import StorageAdmin from "./StorageAdmin.tsx";
import { StorageModeSection } from "./storage/StorageModeSection.tsx";
import { SyncSettingsSection } from "./storage/SyncSettingsSection.tsx";
import VendorPreferences from "./VendorPreferences.tsx";

/**
 * The table below renders each section without props, so this wrapper fills in the one callback
 * that the form requires. It does nothing, because these rows don't look at telemetry.
 */
const AiPreferences = () => <AiPreferencesForm onTelemetryCleared={() => {}} />;

// The third column is a text that may show only once the load has succeeded. FavoritesManager is
// recognised by its heading "Favorite vendors" and the other three by their save buttons.
test.each([
  ["GET /v1/account/notification-prefs", NotificationsSection, "Save preferences"],
  ["GET /v1/account/preferences", AiPreferences, "Save preferences"],
  ["GET /v1/account/preferences", FavoritesManager, "Favorite vendors"],
  ["GET /v1/rooms/users/me/guidelines", GuidelinesEditor, "Save guidelines"],
])("when %s fails, no form offers to save its defaults", async (request, Section, text) => {
  // The failure is set before the page is rendered, because the section loads as soon as it
  // mounts. Calling `mend` ends the failure, so that the retry can succeed.
  const mend = (await startTestService()).fail(request);
  renderPage(<Section />);
  // Waiting for the retry button first gives the next check its meaning: the load has failed by
  // then, whereas during loading the text would be absent anyway.
  const retry = await screen.findByText("Try again");
  expect(screen.queryByText(text)).toBeNull();
  mend();
  await userEvent.click(retry);
  await screen.findByText(text);
});

test("a privacy choice that was not saved is taken back", async () => {
  const { fail } = await startTestService();
  renderPage(<PrivacyPage />);
  // This first choice has to be stored, so that there is a known value other than Strict to go
  // back to.
  await press(/^Balanced/, "radio");
  await screen.findByText("Saved.");
  // Set only after "Saved." has appeared. Any earlier, the failure could hit the save of Balanced
  // instead of that of Strict.
  fail("POST /v1/account/preferences");
  await press(/^Strict/, "radio");
  await screen.findByText("That did not work.");
  // `getByRole` throws when nothing matches, so this line is itself the assertion that Balanced is
  // checked again.
  screen.getByRole("radio", { name: /^Balanced/, checked: true });
});

test("the chat defaults leave the account's privacy and plan approval alone until they are touched", async () => {
  const { account } = await startTestService();
  // Both settings are given values before the page opens, so that a save which sent the page's own
  // defaults along would show up as a change.
  await account.post("/v1/account/preferences", { default_privacy_mode: "private" });
  await account.patch("/v1/prefs", { plan_approval_policy: "always" });
  renderPage(<ChatDefaults />);
  // The account's values must have arrived before the click. Otherwise the test could pass on a
  // form that is still showing its initial state.
  await screen.findByRole("radio", { name: "Private", checked: true });
  await userEvent.click(screen.getByText("Formal"));
  screen.getByText("Not saved yet.");
  await userEvent.click(screen.getByText("Save defaults"));
  await screen.findByText("✓ Saved");
  // The unsaved mark may go a moment after "✓ Saved" appears, so its absence is waited for and not
  // checked at once.
  await waitFor(() => expect(screen.queryByText("Not saved yet.")).toBeNull());
  // Only the tone was touched, so only the tone is written to this browser. The null shows that
  // the account's "private" was displayed without being copied into the browser's own setting.
  expect([localStorage.getItem("dw_tone"), localStorage.getItem("dw_composer_privacy")]).toEqual([
    "formal",
    null,
  ]);
  expect((await account.get("/v1/prefs")).body.prefs.plan_approval_policy).toBe("always");
});

test("new chats in a browser that has its own privacy mode follow a later choice for the account", async () => {
  await startTestService();
  // The browser's own mode differs from the one chosen below. If the choice reached only the
  // account, "smart" would still be here at the end.
  localStorage.setItem("dw_composer_privacy", "smart");
  renderPage(<PrivacyPage />);
  await press(/^Private.*less personal/i, "radio");
  await screen.findByText("Saved.");
  expect(localStorage.getItem("dw_composer_privacy")).toBe("private");
});

test("stale favourites go in one step, and unstarring the default model clears it", async () => {
  const { account, addVendorKeys, vendors } = await startTestService();
  addVendorKeys("mistral");
  // The model is added to the vendor's live list, so this favourite counts as available although
  // its name is made up for the test.
  vendors.liveModels.mistral.push("mistral-huge-9");
  const model = { vendor: "openai", model_id: GPT };
  // These three must survive "Remove stale". No key was added here for azure or ollama, and their
  // models are still not counted as gone.
  const others = [
    { vendor: "mistral", model_id: "mistral-huge-9" },
    { vendor: "azure", model_id: "my-deployment" },
    { vendor: "ollama", model_id: "on-my-laptop:8b" },
  ];
  // The order matters for the star clicked below. Removing "gone" leaves the default model first
  // and the three others behind it, so the first star belongs to the default model.
  const favorite_models = [{ vendor: "openai", model_id: "gone" }, model, ...others];
  await account.post("/v1/account/preferences", { favorite_models, default_model: model });
  renderPage(<FavoritesManager />);
  await screen.findByText("1 favorite model is no longer available (gone).");
  await userEvent.click(screen.getByText("Remove stale"));
  const [star] = screen.getAllByTitle("Remove from favorites");
  await userEvent.click(star as HTMLElement);
  const stored = async () => (await account.get("/v1/account/preferences")).body;
  // Nothing on the page is awaited after the last click, so the stored preferences are polled
  // until the save has arrived. Unstarring leaves exactly `others`, and the default becomes null
  // because it named the removed model.
  await expect.poll(stored).toMatchObject({ favorite_models: others, default_model: null });
});

test("a favourite that could not be saved is saved with the next one", async () => {
  const { account, fail } = await startTestService();
  renderPage(<FavoritesManager />);
  // This save fails after the box has been ticked. The tick has to stay in the page's state, since
  // the next save is what carries it to the account.
  const mend = fail("POST /v1/account/preferences");
  await press("Favorite OpenAI", "checkbox");
  await screen.findByText("That did not work.");
  mend();
  await press("Favorite Google", "checkbox");
  const stored = async () => (await account.get("/v1/account/preferences")).body.favorite_vendors;
  // Only Google was clicked after the failure ended, so "openai" in this list proves that the
  // earlier choice was sent again along with it.
  await expect.poll(stored).toEqual(["openai", "google"]);
});

test("a tier's first click copies its default channels, and one that the service lacks can't be chosen", async () => {
  const { account } = await startTestService();
  renderPage(<NotificationsSection />);
  // The search is narrowed to one tier's group, so that the channel buttons found here are those
  // of the Direct tier.
  const direct = within(await screen.findByRole("group", { name: "Direct channels" }));
  expect((direct.getByText("Telegram") as HTMLButtonElement).disabled).toBe(true);
  // In-app is on by default for this tier, so the click switches it off. The tier's defaults are
  // copied first and In-app is then taken out, which leaves email.
  await userEvent.click(direct.getByText("In-app"));
  await userEvent.click(screen.getByText("Save preferences"));
  await screen.findByText("Saved!");
  const { tiers } = (await account.get("/v1/account/notification-prefs")).body;
  // The exact comparison also shows that tiers nobody clicked are not stored, so they keep
  // following their defaults.
  expect(tiers).toEqual({ direct: { channels: ["email"] } });
});

test("whoever lets Telegram ask questions reads that no key would answer them", async () => {
  await startTestService();
  // No vendor key is added in this test, which is the condition for the warning that appears once
  // the box is ticked.
  renderPage(<TelegramCard channel={undefined} />);
  await press(/^Grounded questions/, "checkbox");
  await screen.findByText("A question in Telegram will get no answer while you are away.");
});

test("channels that could not be loaded are not said to be missing", async () => {
  const { fail } = await startTestService();
  // Only the list of channels fails, while the preferences still load. The page must therefore
  // tell "could not be loaded" apart from "has no bot".
  fail("GET /v1/account/notification-channels");
  renderPage(<NotificationsSection />);
  await screen.findByText(/^Your channels could not be loaded/);
  expect(screen.queryByText(/has no bot/)).toBeNull();
});

test("a name that was not saved keeps its button, and one that was is the user's from then on", async () => {
  const { account, fail } = await startTestService();
  await account.post("/v1/account/preferences", { profile_timezone: "UTC" });
  renderPage(<AccountTab />);
  const mend = fail("POST /v1/account/preferences");
  // Enter submits the form, so the first, failing save happens without the button.
  await userEvent.type(await screen.findByLabelText("Display name"), "Ada{Enter}");
  await screen.findByText("That did not work.");
  mend();
  // Pressing the button without typing again shows that the failed name still counts as unsaved.
  // The poll below then reads the name from the signed-in user, not from the preferences.
  await press("Save");
  await expect.poll(async () => (await account.get("/v1/auth/me")).body.user.name).toBe("Ada");
});

test("what is typed into the display name while it is saved stays", async () => {
  const { hold } = await startTestService();
  renderPage(<AccountTab />);
  const name = await screen.findByLabelText("Display name");
  // The request is held open until `answer` is called. That fixes the order: "Ada" is sent, "
  // Byron" is typed, and only then does the reply arrive.
  const answer = hold("POST /v1/account/preferences");
  await userEvent.type(name, "Ada{Enter}");
  await userEvent.type(name, " Byron");
  answer();
  // The store receives the name that was sent, "Ada", and not what the field holds by now.
  await waitFor(() => expect(authStore.getState().user?.name).toBe("Ada"));
  // Waiting until saving is over makes sure that the reply has been handled before the field is
  // read. A field overwritten by the reply would then hold "Ada".
  await waitFor(() => expect(screen.queryByText("Saving...")).toBeNull());
  expect(name).toHaveProperty("value", "Ada Byron");
});

test("who has lost the authenticator app switches the second factor off with a recovery code", async () => {
  const { account, cloud } = await startTestService();
  const { secret } = (await account.post("/v1/auth/corvane-2fa/setup")).body;
  // A TOTP code depends on the time, so it is generated for the test service's clock. The
  // machine's own clock could give a code that the service refuses.
  const code = new TOTP({ secret }).generate({ timestamp: cloud.clock.now });
  const { backup_codes } = (await account.post("/v1/auth/corvane-2fa/enable", { code })).body;
  renderPage(<SecuritySection />);
  await press("Disable");
  await press("Use a recovery code");
  // Enabling returned the recovery codes, and the first one is used here in place of a code from
  // the app.
  await userEvent.type(screen.getByLabelText("Recovery code"), `${backup_codes[0]}{Enter}`);
  await screen.findByText("Disabled");
});

test("whoever signs out a stolen computer reads that its browser is still signed in", async () => {
  const { account } = await startTestService();
  // Issuing this token is what puts the "Corvane Desktop" row into the list of devices.
  await account.post("/v1/auth/issue-tray-token", { nonce: "once" });
  renderPage(<DevicesTab />);
  // The name is only a text inside the row, so the search climbs to the row and presses the Remove
  // button in it, not that of another device.
  const row = (await screen.findByText("Corvane Desktop")).closest<HTMLElement>(".settings-row");
  await userEvent.click(within(row as HTMLElement).getByText("Remove"));
  within(screen.getByRole("alertdialog")).getByText(/also remove the browsers that were signed in on it/);
});

test("a new API key is shown once, works, and ends when it is revoked", async () => {
  const { cloud } = await startTestService();
  renderPage(<Developer />);
  await screen.findByText("No keys yet.");
  await userEvent.selectOptions(screen.getByLabelText("Mode scope"), "simple");
  await userEvent.click(screen.getByText("Create key"));
  // The key is read from the page right after it was created, as the text that starts with `dw_`
  // and has at least 40 more characters.
  const key = (await screen.findByText(/^dw_[\w-]{40,}$/)).textContent;
  // Each call opens a separate browser that carries nothing but the key as a bearer token. The
  // page's own session therefore can't be what lets it in, and the same helper serves before and
  // after the revocation.
  const status = async () =>
    (await cloud.browser({ authorization: `Bearer ${key}` }).get("/v1/auth/me")).status;
  // No name was typed, so the row is called "unnamed". It must also show the chosen scope,
  // "simple".
  expect([await status(), screen.getByText("unnamed").closest("tr")?.textContent]).toEqual([
    200,
    expect.stringContaining("simple"),
  ]);

  await userEvent.click(screen.getByText("Revoke"));
  // The first click only opens the confirmation. The second is searched within the dialog, because
  // the row behind it has a button with the same text.
  await userEvent.click(within(screen.getByRole("alertdialog")).getByText("Revoke"));
  await screen.findByText("No keys yet.");
  expect(await status()).toBe(401);
});

test.each([
  ["storage mode", StorageModeSection],
  ["privacy page", PrivacyPage],
])("with end-to-end encryption, the %s does not say that Corvane reads conversations", async (_, Page) => {
  await startTestService();
  // Only the user held in the page's store is switched to private mode; the account on the service
  // is not. That suffices, since the test is about the wording.
  authStore.setState(({ user }) => ({ user: { ...user, encryption_mode: "private" } }));
  renderPage(<Page />);
  await screen.findByText(/Corvane cannot read these conversations/);
  expect(screen.queryByText(/Corvane can read this content|Corvane holds the server key/)).toBeNull();
});

test("the storage wizard tests what was typed, and saves it trimmed", async () => {
  const { account } = await startTestService();
  renderPage(<StorageAdmin />);
  await screen.findByText(/They are no backup/);
  // Each text is awaited before it is clicked, because every click leads to the content that holds
  // the next one.
  for (const text of ["Connect your own storage", /^Reliable, widely/, "Next"])
    await userEvent.click(await screen.findByText(text));
  // The endpoint has a space at each end and the region is nothing but a space, so both show
  // whether the values are trimmed.
  const typed = {
    "Endpoint URL": " http://127.0.0.1:1 ",
    "Bucket name": "b",
    "Access key ID": "id",
    "Secret key": "s",
    "Region (optional)": " ",
  };
  // `fireEvent.change` sets the whole value at once, spaces included, without simulating single
  // key presses.
  for (const [label, value] of Object.entries(typed))
    fireEvent.change(screen.getByLabelText(label), { target: { value } });
  // A browser would offer to keep a password field's text as the password for Corvane.
  expect(screen.getByLabelText("Secret key")).toHaveProperty("type", "text");
  for (const text of ["Next", "Run connection test"]) await userEvent.click(screen.getByText(text));
  // Nothing is expected to answer at this local port, so the test fails without any outside
  // service. The message names the host without the typed spaces.
  await screen.findByText("127.0.0.1:1 could not be reached.");
  // A failed test doesn't block saving: skipping it leads on to the save button.
  for (const text of ["Skip test", "Save configuration"]) await userEvent.click(screen.getByText(text));
  await screen.findByText("Amazon S3 is not working");
  await screen.findByText("127.0.0.1:1 could not be reached.");
  // The endpoint comes back trimmed, and the blank region is left out altogether. The exact
  // comparison also shows that neither the access key ID nor the secret is sent back to the page.
  expect((await account.get("/v1/storage/")).body.config).toEqual({
    provider: "s3",
    endpoint: "http://127.0.0.1:1",
    bucket: "b",
  });
});

test("a new backup folder shows its key at once", async () => {
  const { account } = await startTestService();
  renderPage(<SyncSettingsSection />);
  await userEvent.type(await screen.findByLabelText("Backup folder"), "/backup");
  // Typing a folder is not enough to show a key; it appears only after the save.
  expect(screen.queryByText(/^Keep this key/)).toBeNull();
  await press("Save changes");
  await screen.findByText(/^Keep this key/);
  // The text on the page must be the very key that the service holds, or the user would keep one
  // that opens nothing.
  screen.getByText((await account.get("/v1/sync/backup")).body.key);
});

test("a blocked vendor, a daily limit and the answer model hold for the account", async () => {
  const { account, fail } = await startTestService();
  // These favourites are stored beforehand, both to test the choices on offer below and to show at
  // the end that saving other fields keeps them.
  await account.post("/v1/account/preferences", { favorite_vendors: ["mistral", "openai"] });
  const { unmount } = renderPage(<VendorPreferences />);
  await press("Add Google from blocked");
  // A vendor can be in one list only. Google has just been blocked, so it can't be favored, and
  // OpenAI is favored, so it can't be blocked.
  expect(screen.queryByLabelText("Add Google from favored")).toBeNull();
  expect(screen.queryByLabelText("Add OpenAI from blocked")).toBeNull();
  // The amount is typed with a decimal comma. It is stored as the number 2.5, as the last check
  // shows.
  await userEvent.type(screen.getByLabelText("Daily USD limit for Google"), "2,5");
  const mend = fail("POST /v1/account/preferences");
  await press("Save");
  await screen.findByText("That did not work.");
  mend();
  // Nothing is entered again after the failure, so this save succeeds only with what the form has
  // kept.
  await press("Save");
  await screen.findByText("✓ Saved");
  // The first page goes before the second is rendered, since both have a "Save" button and a "✓
  // Saved" message that the searches would confuse.
  unmount();

  renderPage(<AnswerModel />);
  await userEvent.selectOptions(await screen.findByLabelText("Vendor"), "OpenAI");
  await userEvent.selectOptions(screen.getByLabelText("Model"), GPT);
  await press("Save");
  await screen.findByText("✓ Saved");
  // The two pages save into the same preferences. Checking all four fields together shows that the
  // later save of the model did not wipe what the first page stored.
  expect((await account.get("/v1/account/preferences")).body).toMatchObject({
    blocked_vendors: ["google"],
    vendor_daily_usd: { google: 2.5 },
    favorite_vendors: ["mistral", "openai"],
    default_model: { vendor: "openai", model_id: GPT },
  });
});

test("the answer model says where an AI mode decides in its place", async () => {
  const { account } = await startTestService();
  const default_model = { vendor: "openai", model_id: GPT };
  // The mode names another vendor than the default model does, so the default alone would mislead
  // the user about who answers.
  await account.post("/v1/account/preferences", { default_model, ai_preference: "solo:anthropic" });
  renderPage(<AnswerModel />);
  await screen.findByText(/^Your AI mode, “One AI, always”, decides who gets your chats/);
});

test("a vendor's daily limit outlasts an amount that was typed half and left", async () => {
  const { account } = await startTestService();
  await account.post("/v1/account/preferences", { vendor_daily_usd: { openai: 5 } });
  const { unmount } = renderPage(<VendorPreferences />);
  // Typing goes on after the stored amount, so the field holds "5 euros", which is no number.
  await userEvent.type(await screen.findByLabelText("Daily USD limit for OpenAI"), " euros");
  unmount();
  renderPage(<VendorPreferences />);
  // The second visit changes something else, so there is a reason to save. The stored limit must
  // come through as 5, neither dropped nor replaced by the half-typed text.
  await press("Add Google from blocked");
  await press("Save");
  await screen.findByText("✓ Saved");
  expect((await account.get("/v1/account/preferences")).body.vendor_daily_usd).toEqual({ openai: 5 });
});

test("a local panel says when the browser refused its save", () => {
  renderPage(<MemoryContext />);
  // Only the first call throws. The second click reaches the real `setItem`, so one test covers
  // both the refusal and the recovery.
  const setItem = vi.spyOn(Storage.prototype, "setItem").mockImplementationOnce(() => {
    throw new Error("Full");
  });
  // Registered before the assertions, so that the shared prototype is restored even when one of
  // them fails.
  onTestFinished(() => setItem.mockRestore());
  fireEvent.click(screen.getByText("Save"));
  screen.getByText("Could not save in this browser.");
  fireEvent.click(screen.getByText("Save"));
  screen.getByText("✓ Saved");
});

// Short hex colours are refused and upper case is accepted. The second row lies just under the
// limit: its ratio is rounded to 4.5 for the message, but the comparison uses the unrounded value.
// `undefined` means that the accent is accepted.
test.each([
  ["#abc", "dark", "Enter a valid hex color (e.g. #ff6b35)"],
  ["#6366f1", "light", "Contrast ratio 4.5:1 is below WCAG AA (4.5:1)"],
  ["#4f46e5", "dark", "Contrast ratio 3.1:1 is below WCAG AA (4.5:1)"],
  ["#FF6B35", "dark", undefined],
])("the accent %s on a %s theme", (hex, mode, refusal) => {
  expect(checkAccentContrast(hex, mode)).toBe(refusal);
});

// The second column lists surface, text and muted, in that order. With a white background and a
// surface of #111318, the dark text that suits the background has a ratio of about 1 on the
// surface, so the theme is refused. On #808080 the same text reaches 4.4, just short of 4.5.
test.each([
  [{ bg: "#102030" }, ["#111318", "#e8eaf0", "#9099a8"], undefined],
  [{ bg: "#ffffff" }, ["#ffffff", "#1a1b1e", "#6c757d"], undefined],
  [{ bg: "#9a9a9a", surface: "#a0a0a0" }, ["#a0a0a0", "#1a1b1e", "#1a1b1e"], undefined],
  [
    { bg: "#ffffff", surface: "#111318" },
    ["#111318", "#1a1b1e", "#1a1b1e"],
    "surface has a contrast ratio of 1",
  ],
  [{ bg: "#808080" }, ["#ffffff", "#1a1b1e", "#1a1b1e"], "background has a contrast ratio of 4.4:1"],
  [{ bg: "#fff" }, ["#111318", "#e8eaf0", "#9099a8"], "valid hex color"],
])("a theme with %o has a text that can be read, or is refused", (colors, tokens, refusal) => {
  // Colours that a row doesn't give come from the standard draft. The first row sets only the
  // background and still expects a surface, for instance.
  const draft = { ...NEW_DRAFT, ...colors };
  const built = buildThemeTokens(draft);
  expect(["surface", "text", "muted"].map((name) => built[`--dw-${name}`])).toEqual(tokens);
  // Each row holds just a part of the message, so the check is for containment. An accepted theme
  // gives no message at all.
  if (refusal) expect(checkTheme(draft)).toContain(refusal);
  else expect(checkTheme(draft)).toBeUndefined();
});
