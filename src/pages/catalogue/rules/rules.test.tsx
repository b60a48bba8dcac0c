/** The rules library, the playbook editor and the artifact editor, against the real service. */
import { cleanup, fireEvent, screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { beforeEach, expect, it, vi } from "vitest";
import { KIND_STARTER_TEMPLATES } from "#common/dwp/templates.ts";
import {
  approve,
  submitPrompt,
  submitTemplate,
} from "#service/areas/catalogue/marketplace/testing/submissions.ts";
import { createRecords } from "#service/services/records.ts";
import { register } from "#service/testing/testCloud.ts";
import { press } from "#tests/press.ts";
import { renderPage, startTestService, type TestService } from "#tests/testService.tsx";
import { ImportExportButtons } from "../../../components/dwp/ImportExportButtons.tsx";
import { encryptBlob } from "../../../lib/crypto/cipher.ts";
import { getEncryptionKey } from "../../../lib/crypto/contentKey.ts";
import { draftStore } from "../../../lib/drafts/draftStore.ts";
import { readFileName } from "../../../lib/dwp/api.ts";
import { loadCustomThemes, ThemeProvider } from "../../../theme/index.ts";
import ArtifactEditor from "../ArtifactEditor.tsx";
import PlaybookEditor from "../PlaybookEditor.tsx";
import RulesBehavior from "../RulesBehavior.tsx";
import Skills from "../Skills.tsx";

const EDITOR = (
  <ThemeProvider>
    <ArtifactEditor />
  </ThemeProvider>
);

const LIBRARY = (
  <ThemeProvider>
    <RulesBehavior />
  </ThemeProvider>
);

/**
 * Replaced before each test, so no stored record is carried over and the tests can compare whole
 * lists and exact counts.
 */
let service: TestService;
beforeEach(async () => {
  service = await startTestService();
});

/**
 * Puts the whole value in with one change event, replacing what was there. A string must equal the
 * full label, so labels with further text are given as a pattern.
 */
const fill = (label: string | RegExp, value: string) =>
  fireEvent.change(screen.getByRole("textbox", { name: label }), { target: { value } });
/**
 * Asks the service directly and not the page, so an expectation on it is about what was stored.
 */
const listed = async (path: string) => (await service.account.get(path)).body.items;

async function openTab(name: string) {
  renderPage(LIBRARY);
  await press(name, "tab");
}

it("keeps a composed rule when its import fails, and gives a second one of that name an id of its own", async () => {
  await openTab("Advanced");
  const openTemplate = async () =>
    userEvent.click(within(await screen.findByRole("article", { name: "Cost gate" })).getByRole("button"));
  await openTemplate();
  // The returned function lifts the failure again, so one test can see both the refusal and the
  // later success.
  const mend = service.fail("POST /v1/dwp/import");
  await press("Save rule →");
  await screen.findByText("Import failed: That did not work.");
  mend();
  // The template isn't opened again before this press. It can succeed only if the composed rule
  // outlived the failed import.
  await press("Save rule →");
  await openTemplate();
  await press("Save rule →");
  // The list has the newest first, so the second rule, with "-2" added to its id, stands before
  // the first. An array match also fixes the length: the failed attempt must have left nothing
  // behind.
  await waitFor(async () =>
    expect(await listed("/policies")).toMatchObject([
      { artifact_id: "@me/cost-gate-2" },
      { artifact_id: "@me/cost-gate" },
    ]),
  );
});

it("keeps a half-written rule, refuses one that would do nothing, and stores its name as it was typed", async () => {
  const open = () => openTab("Advanced");
  await open();
  await press("✦ New rule (Visual)");
  fill("Rule name", "Keine Prüfungslösungen für Schüler!");
  // Unmounts the page as leaving it would. The name can come back only from the kept draft.
  cleanup();
  await open();
  await screen.findByDisplayValue("Keine Prüfungslösungen für Schüler!");
  await press("+ Add trigger");
  await press("Prompt contains phrase", "menuitem");
  // The trigger has no phrase yet, so there is nothing it could match. The message must appear and
  // the list must stay empty.
  await press("Save rule →");
  await screen.findByText(/would do nothing yet/);
  expect(await listed("/policies")).toEqual([]);
  // One phrase is enough to make the rule count as complete.
  fill(/^Phrases/, "Lösung");
  await press("Save rule →");
  await waitFor(async () =>
    expect(await listed("/policies")).toMatchObject([{ name: "Keine Prüfungslösungen für Schüler!" }]),
  );
  // The templates come back once the builder has closed. Waiting for them first keeps the draft
  // check from running too early; a saved rule must leave no draft.
  await screen.findByText("Templates");
  expect(draftStore.getState().byName.size).toBe(0);
});

it("a limit of cost is read as people of all countries type it", async () => {
  await openTab("Advanced");
  await press("✦ New rule (Visual)");
  await press("+ Add trigger");
  await press("Estimated cost exceeds", "menuitem");
  // Typed key by key, so the field also has to put up with the unfinished "0," on the way. The
  // line break in the expected text makes sure that the amount ends after 0.05.
  await userEvent.type(screen.getByLabelText("Threshold ($)"), "0,05");
  expect(screen.getByLabelText<HTMLTextAreaElement>(/^YAML/).value).toContain("threshold_usd: 0.05\n");
  // With a point as decimal sign this is one dollar, with a point between thousands it is a
  // thousand. The form must ask and store nothing, while "1000" further down has one reading only.
  fill("Threshold ($)", "1.000");
  await press("Save rule →");
  await screen.findByText(/^Threshold: .*can mean two amounts/);
  expect(await listed("/policies")).toEqual([]);
  fill("Threshold ($)", "1000");
  await press("Save rule →");
  await waitFor(async () => expect(await listed("/policies")).toHaveLength(1));
});

it("a template for teenagers says on which accounts it does nothing", async () => {
  await openTab("Advanced");
  const card = await screen.findByRole("article", { name: "Teen safety" });
  // Opening the template is enough to bring up the hint; nothing is saved here.
  await userEvent.click(within(card).getByRole("button"));
  await screen.findByText(/On an account without one, this rule does nothing/);
});

it("a template never takes the place of a stored text", async () => {
  await openTab("Advanced");
  const card = await screen.findByRole("article", { name: "Professional tone" });
  // The same card is pressed twice. The count must go from 1 to 2: if the second text replaced the
  // first, it would stay at 1.
  for (const count of [1, 2]) {
    await userEvent.click(within(card).getByRole("button"));
    await waitFor(async () => expect(await listed("/guidelines")).toHaveLength(count));
  }
});

it("a file takes the place of a typed document only after a question", async () => {
  renderPage(<ImportExportButtons kind="policy" />);
  await press("Import YAML");
  fill("Document", "An hour's work");
  // The file input is fetched by a selector, not by its label. The same file is offered for both
  // answers, so only the answer makes the difference.
  const upload = () =>
    userEvent.upload(
      document.querySelector("input[type=file]") as HTMLInputElement,
      new File(["From a file"], "rule.dwp.yml"),
    );
  // Cancel comes first, because the typed text must still be there for the second round to
  // replace.
  for (const [answer, shown] of [
    ["Cancel", "An hour's work"],
    ["Replace", "From a file"],
  ] as const) {
    await upload();
    await userEvent.click(within(await screen.findByRole("alertdialog")).getByText(answer));
    await screen.findByDisplayValue(shown);
  }
});

it("never writes over rules that were typed into the builder's YAML and have no block", async () => {
  await openTab("Advanced");
  await press("✦ New rule (Visual)");
  // The second starter policy holds rules for which the builder has no block, as the message
  // awaited below confirms.
  const typed = KIND_STARTER_TEMPLATES.policy?.[1]?.yaml ?? "";
  fill(/YAML/, typed);
  fill("Rule name", "Other");
  await screen.findByText(/rules that have no block/);
  await press("Save rule →");
  // The stored text must equal the typed one to the letter. The name "Other" from the form must
  // not have been written into it either.
  await waitFor(async () => expect(await listed("/policies")).toMatchObject([{ source_yaml: typed }]));
});

it("keeps what was typed into the builder's YAML beyond its blocks when a block changes and the page is left", async () => {
  await openTab("Advanced");
  await press("✦ New rule (Visual)");
  // Holds several things that a rebuild from the blocks would lose: a comment, the enforce key and
  // a description. The phrase has a comma inside, which must not split it in two.
  const typed = `# For the archive
meta: {tesk: 0.3.0, kind: policy, id: "@me/trains", version: 0.1.0, name: Trains}
enforce: pre
description: My words
rules:
  - type: blocked_phrases
    params:
      phrases:
        - "Bern, station"
`;
  fill(/YAML/, typed);
  await screen.findByDisplayValue("Bern, station");
  // Changing the name makes the builder write into the YAML, which is the moment when the other
  // parts could get lost.
  fill("Rule name", "Railways");
  const readText = () => screen.getByRole<HTMLTextAreaElement>("textbox", { name: /YAML/ }).value;
  // Read after the change, so the later comparison covers both the typed parts and the new name.
  const text = readText();
  for (const kept of [
    "# For the archive",
    "enforce: pre",
    "description: My words",
    "Bern, station",
    "Railways",
  ])
    expect(text).toContain(kept);
  cleanup();
  await openTab("Advanced");
  await screen.findByText("Visual rule builder");
  // Compares the whole text, since a draft that was parsed and written anew could differ in layout
  // alone.
  expect(readText()).toBe(text);
});

it("shows a failed list as a failure, and puts a switch back that the service refused", async () => {
  const { id } = (
    await service.account.post("/v1/dwp/import", { yaml: KIND_STARTER_TEMPLATES.policy?.[0]?.yaml })
  ).body;
  // Set up before the page opens, so the very first load of the list fails.
  const mend = service.fail("GET /policies");
  await openTab("My library");
  await screen.findByText("That did not work.");
  // Starter templates would suggest an empty library, although the list is merely unknown.
  expect(screen.queryByText("Starter templates")).toBeNull();
  mend();
  await press("Try again");
  // The list loads again by now; only the switch request fails. The switch must end up on, as the
  // service still has it.
  service.fail(`PATCH /v1/policies/${id}/toggle`);
  await press(/is enabled/, "switch");
  await waitFor(() => expect(screen.getByRole("switch").getAttribute("aria-checked")).toBe("true"));
  service.fail("GET /guidelines");
  // Going to another section and back makes the lists load again, this time with the guidelines
  // failing.
  await press("Capabilities");
  await press("Rules", "button");
  await screen.findByText("Some of your rules could not be loaded.");
  // This lookup is itself a check, as it throws when there is no switch. The rules that did load
  // must stay usable beside the message.
  screen.getByRole("switch");
});

it("says so where all hard rules are switched off for the chats", async () => {
  // The preference is stored before the page opens, so the page has to learn of it from the
  // service.
  await service.account.post("/v1/account/preferences", { prompt_defaults: { applyPolicy: false } });
  await openTab("My library");
  await screen.findByText(/^None of your hard rules acts on your chats/);
});

it("tells why a strategy from the form was refused, and opens one as YAML that the form cannot hold", async () => {
  // The graph is what the form has no fields for. Edit must therefore show the stored text itself,
  // unchanged.
  const yaml =
    "meta: {tesk: 0.3.0, kind: strategy, id: '@me/s', version: 0.1.0}\ngraph: {nodes: [{id: a, op: generate}], output: a}";
  await service.account.post("/v1/dwp/import", { yaml });
  await openTab("My library");
  await press("Workflows");
  await press("Edit");
  expect(screen.getByRole<HTMLTextAreaElement>("textbox", { name: "Workflow YAML" }).value).toBe(yaml);
  await press("Cancel");
  await press("+ Create workflow");
  // The space makes the id invalid. The message has to name the field and the form it expects, not
  // just report a failure.
  fill("Workflow ID", "no id");
  await press("Save workflow");
  await screen.findByText(/"id" must look like/);
});

it("lists saved prompts, the last saved first, and sorts and filters them", async () => {
  for (const [name, category] of [
    ["Alpha", "legal"],
    ["Beta", "writing"],
  ]) {
    // Submitted, approved and saved one after the other, so Beta is the last saved and must come
    // first, although Alpha comes first by name.
    const slug = await submitPrompt(service.account, { name, primary_category: category });
    await service.account.post(`/v1/marketplace/items/${approve(service.cloud, slug)}/1.0.0/save`);
  }
  await openTab("Prompts");
  // Reads the order from the link targets, which give the prompts in the order in which the page
  // shows them.
  const shown = async () =>
    (await screen.findAllByRole("link", { name: /^View / })).map((link) => link.getAttribute("href"));
  expect(await shown()).toEqual(["/app/prompts/beta", "/app/prompts/alpha"]);
  await userEvent.click(screen.getByText("Name"));
  expect(await shown()).toEqual(["/app/prompts/alpha", "/app/prompts/beta"]);
  // The word can appear more than once, as it is also the category of a prompt; the first one is
  // pressed. Only Beta has that category.
  await userEvent.click(screen.getAllByText("writing")[0] as HTMLElement);
  expect(await shown()).toEqual(["/app/prompts/beta"]);
});

it("shows what a guideline adds to a turn, and hands its rating to the marketplace", async () => {
  // The template comes from a second account, so the test account installs and rates a text that
  // is not its own.
  const author = await register(service.cloud, "author@example.org");
  const slug = approve(service.cloud, await submitTemplate(author));
  await service.account.post(`/v1/templates/${slug}/install`);
  await openTab("My library");
  // The number may not begin with 0, so "+0t" would fail: the guideline must really add something
  // to the turn.
  await screen.findByText(/^\+[1-9]\d*t · Anthropic <?\$/);
  await press("Rate this template");
  await userEvent.click(await screen.findByLabelText(/^(Rate )?4 /));
  expect(screen.getByLabelText<HTMLTextAreaElement>("Comment").maxLength).toBe(500);
  fill("Comment", "Short indeed");
  await press("Submit");
  await screen.findByText("Thanks for your rating!");
  // Read from the marketplace and not from the page. With one rating of 4, the average is 4 too.
  expect((await service.account.get(`/v1/marketplace/reviews/${slug}`)).body).toMatchObject({
    avg_rating: 4,
    reviews: [{ review: "Short indeed" }],
  });
});

it("makes a memory act from its form", async () => {
  renderPage(EDITOR);
  await userEvent.click(await screen.findByLabelText("Switch to Memory editor"));
  fill("Memory content", "I keep geese.");
  await press("Add to memory");
  await screen.findByText("It is in your memory.");
  // The form's own message is not enough. The memory text that the service gives out has to
  // contain the sentence.
  expect((await service.account.get("/v1/tesk/memory")).text).toContain("I keep geese.");
});

it("puts an installed theme on in another browser, with all its colours", async () => {
  // Installed through the service alone, so this browser knows nothing of the theme until the
  // button is pressed.
  await service.account.post("/v1/templates/theme-warm-neutral/install");
  const [{ id }] = await listed("/themes");
  renderPage(EDITOR, { at: `/app/artifacts/${id}`, path: "/app/artifacts/:id?" });
  await press("Put this theme on");
  await screen.findByText(/^The theme is on/);
  // Both the name and the colour tokens must have arrived in the browser's own list of themes.
  // With only the name, the theme could not be drawn.
  expect(loadCustomThemes()).toMatchObject([
    { name: "Warm Neutral", dark: false, tokens: { "--dw-bg": "#faf6ee", "--dw-accent": "#b45309" } },
  ]);
});

it("writes a bound action into a pack's text, and takes it out again", async () => {
  renderPage(EDITOR);
  await userEvent.click(await screen.findByLabelText("Switch to Pack editor"));
  const text = () => screen.getByRole<HTMLTextAreaElement>("textbox", { name: "YAML" }).value;
  // Kept as the measure for the end: taking the action out must restore this text exactly, without
  // an empty key left behind.
  const unbound = text();
  const action = screen.getAllByText("+ Bind")[0]?.closest("button") as HTMLElement;
  // The same button binds and unbinds. Its code element holds the text that has to turn up in the
  // YAML.
  await userEvent.click(action);
  expect(text()).toContain(action.querySelector("code")?.textContent);
  await userEvent.click(action);
  expect(text()).toBe(unbound);
});

it("shows the system prompt of a capability", async () => {
  // A playbook in short form, with the prompt at the top level. The page must still find it and
  // show it.
  await service.account.post("/v1/dwp/import", {
    yaml: "{kind: playbook, id: oars, version: 1.0.0, name: Oars, prompt: Count the oars.}",
  });
  renderPage(<Skills />);
  await press("Oars");
  await screen.findByText("Count the oars.");
});

it("sends no vendor key of a Continue configuration", async () => {
  renderPage(LIBRARY);
  await press("Import from another tool");
  await userEvent.click(
    within(screen.getByRole("article", { name: "Continue config" })).getByRole("button", { name: "Paste" }),
  );
  // This is YAML, while the converter of this card expects JSON. The refusal must leave the dialog
  // open for another try.
  fill(/Or paste/, "models:");
  await press("Convert to playbooks");
  await screen.findByText("File is not valid JSON");
  fill(/Or paste/, '{"models":[{"title":"m","apiKey":"secret"}],"systemMessage":"Be dry."}');
  await press("Convert to playbooks");
  await press("Save 1 artifact");
  await waitFor(async () => expect(await listed("/guidelines")).toHaveLength(1));
  // Fetch is a mock here that records its calls, so the request can be looked at exactly as it
  // left the page.
  const [, init] = vi.mocked(fetch).mock.calls.find(([url]) => String(url).includes("continue-config")) ?? [];
  // Compared as a whole string: the key is gone, while the model's title and the system message
  // are still there. A looser match could miss a key left in another place.
  expect(init?.body).toBe('{"config":{"models":[{"title":"m"}],"systemMessage":"Be dry."}}');
});

it("imports many rule files at once, each under a name of its own, and names what could not be read", async () => {
  renderPage(LIBRARY);
  await press("Import from another tool");
  const card = within(await screen.findByRole("article", { name: "Cursor rules" }));
  // Makes year-0.mdc to year-2.mdc. Each has front matter and its own number in the text, so files
  // that overwrite one another would be noticed.
  const rules = Array.from(
    { length: 3 },
    (_, at) => new File([`---\nglobs: *.ts\n---\nUse rule number ${at}.`], `year-${at}.mdc`),
  );
  const input = card.getByText("Choose files").closest("article")?.querySelector("input") as HTMLInputElement;
  // The fourth file has front matter only. It must be named with its reason and must not hold up
  // the other three, hence "Converted 3".
  await userEvent.upload(input, [...rules, new File(["---\n---\n"], "empty.mdc")]);
  await screen.findByText(/^Converted 3 artifacts/);
  screen.getByText("empty.mdc: This file holds no instructions.");
  await press("Save 3 artifacts");
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  const stored = await listed("/guidelines");
  expect(stored).toHaveLength(3);
  // The name is taken from the file: year-2.mdc becomes "Year 2".
  expect(stored.map(({ name }: { name: string }) => name)).toContain("Year 2");
  expect(JSON.stringify(stored)).toContain("Use rule number 2.");
});

it("keeps the files that could not be saved on the page, each with its reason", async () => {
  renderPage(LIBRARY);
  await press("Import from another tool");
  const card = within(await screen.findByRole("article", { name: "Cursor rules" }));
  const input = card.getByText("Choose files").closest("article")?.querySelector("input") as HTMLInputElement;
  // Both files can be converted, but the long one is refused when it is saved. That gives one
  // success and one failure in the same run.
  await userEvent.upload(input, [
    new File(["Be brief."], "brief.mdc"),
    new File(["x".repeat(499_990)], "long.mdc"),
  ]);
  await press("Save 2 artifacts");
  await screen.findByText(/Saved 1\/2, 1 failed/);
  screen.getByText("The document is too long.");
  // The saved file has left the page, so a second try would not send it again. The refused one is
  // still listed.
  expect([screen.queryByText("Brief"), screen.queryByText("Long")]).toEqual([null, expect.anything()]);
});

it("an import that has used up the minute's allowance goes on by itself", async () => {
  renderPage(LIBRARY);
  await press("Import from another tool");
  const card = within(await screen.findByRole("article", { name: "Cursor rules" }));
  const input = card.getByText("Choose files").closest("article")?.querySelector("input") as HTMLInputElement;
  await userEvent.upload(input, [new File(["Be brief."], "brief.mdc")]);
  // Asks for a wait of 0.01 seconds, so the test can sit through it in real time.
  const busy = Response.json({ error: "rate_limited", message: "Wait.", retry_after: 0.01 }, { status: 429 });
  await screen.findByText(/^Converted 1/);
  // Answers the next request, whichever it is. It is therefore set only after the conversion has
  // ended, so that the save is what meets it.
  vi.mocked(fetch).mockResolvedValueOnce(busy);
  await press("Save 1 artifact");
  // Save was pressed once. The guideline can be in the list only if the page repeated the request
  // itself.
  await waitFor(async () => expect(await listed("/guidelines")).toHaveLength(1));
});

it("keeps a pasted rule file when the dialog closes, and imports as much as the account holds", async () => {
  const open = async () => {
    await press("Import from another tool");
    return within(await screen.findByRole("article", { name: "Cursor rules" }));
  };
  renderPage(LIBRARY);
  await userEvent.click((await open()).getByRole("button", { name: "Paste" }));
  fill(/Or paste/, "Words of an hour");
  // Closes the dialog without saving or converting, and the next lines wait until it is really
  // gone. The pasted words must return when it opens again.
  await userEvent.keyboard("{Escape}");
  await waitFor(() => expect(screen.queryByRole("dialog")).toBeNull());
  const card = await open();
  await screen.findByDisplayValue("Words of an hour");
  const input = card.getByText("Choose files").closest("article")?.querySelector("input") as HTMLInputElement;
  // The character takes three bytes in UTF-8, so each file has about 900,000 bytes and the five
  // together about 4.5 million.
  const long = "語".repeat(300_000);
  await userEvent.upload(
    input,
    Array.from({ length: 5 }, (_, at) => new File([`${at} ${long}`], `year-${at}.mdc`)),
  );
  await press("Save 5 artifacts");
  await screen.findAllByText(/Your account holds no more/);
  // Exactly one guideline fits and it holds the full text. The others are refused as a whole and
  // not stored cut short.
  expect(await listed("/guidelines")).toMatchObject([{ source_yaml: expect.stringContaining(long) }]);
});

it("ranks packs by the private profile, and installs a restricted one only once it is acknowledged", async () => {
  // Encrypted with the browser's content key, as the page will decrypt it. The record goes
  // straight into the service's store, without a visit to the profile page.
  const profile_blob = await encryptBlob(getEncryptionKey() ?? new Uint8Array(), {
    profession_tags: ["security"],
  });
  service.cloud.use(createRecords).put(service.account.id, "private-profile", { profile_blob });
  renderPage(LIBRARY);
  // The first article is the pack that was ranked highest. The shown reason proves that the
  // profile was decrypted and used.
  const first = within((await screen.findAllByRole("article"))[0] as HTMLElement);
  first.getByText("matched your profession");
  await userEvent.click(first.getByRole("button", { name: "Install" }));
  const install = within(screen.getByRole("dialog")).getByRole<HTMLButtonElement>("button", {
    name: "Install",
  });
  // Without the acknowledgement the button must not even be pressable. After the tick, the same
  // button becomes active.
  expect(install.disabled).toBe(true);
  await press("I understand and acknowledge", "checkbox");
  await userEvent.click(install);
  await screen.findByText(/is installed/);
  // The pack's content has to arrive as a guideline, not just the notice that it is installed.
  expect(await listed("/guidelines")).toMatchObject([{ name: "Security testing" }]);
});

it("offers no form for a playbook that failed to load, and then saves and previews its steps", async () => {
  const { id } = (await service.account.post("/v1/playbooks", { name: "Mine", steps: [] })).body;
  const mend = service.fail(`GET /v1/playbooks/${id}`);
  renderPage(<PlaybookEditor />, { at: `/app/playbooks/${id}/edit`, path: "/app/playbooks/:id/edit" });
  await screen.findByText("Failed to load playbook");
  // An empty form with a Save button could write over steps that merely failed to load.
  expect(screen.queryByRole("button", { name: "Save" })).toBeNull();
  mend();
  await press("Try again");
  await press("+ Add step");
  await press("Guidelines", "tab");
  await press("Be concise");
  await press("Save");
  // The step must have reached the service before the preview is run.
  await waitFor(async () => expect((await listed("/playbooks"))[0].step_count).toBe(1));
  await press("Run preview");
  // The preview has to show the guideline's text and not only its name.
  await screen.findByText(/\[Guideline: Be concise\] Be concise and direct/);
});

it("a playbook that is open in two tabs keeps what both saved, and shows the steps that its text holds", async () => {
  const { account } = service;
  // The step is written inside the body of the YAML, and the editor must show it from there.
  const yaml = `protocol: dwp-artifacts/v1
kind: playbook
id: oars
version: 1.0.0
name: Oars
prompt: Count the oars.
body: {steps: [{name: Count, prompt: Count them}]}
`;
  const { id } = (await account.post("/v1/dwp/import", { yaml })).body;
  renderPage(<PlaybookEditor />, { at: `/app/playbooks/${id}/edit`, path: "/app/playbooks/:id/edit" });
  await screen.findByText("Count: Count them");
  // Plays the other tab, after the page has loaded the old state. The base tells the service which
  // description that tab had started from.
  await account.put(`/v1/playbooks/${id}`, { description: "From the other tab", base: { description: "" } });
  fill("Name", "All oars");
  await press("Save");
  // The page knew only the old, empty description. If it sent that along with the new name, it
  // would wipe out the other tab's text. The prompt and the step, which nobody touched, must
  // remain as well.
  await waitFor(async () =>
    expect((await account.get(`/v1/playbooks/${id}`)).body).toMatchObject({
      name: "All oars",
      description: "From the other tab",
      body: { prompt: "Count the oars." },
      step_count: 1,
    }),
  );
});

it("follows typed YAML with the form, holds a form change behind the warning, and saves one record however often", async () => {
  renderPage(EDITOR);
  // The name is left out here, so the form can supply it afterwards.
  fill("YAML", "# mine\nkind: memory\nid: tea\nbody:\n  content: Likes tea\n");
  await screen.findByDisplayValue("Likes tea");
  // A form change would rewrite YAML that has a comment in it. It is held back, and the comment is
  // still there until Continue is pressed.
  fill("Name", "Tea");
  const yaml = screen.getByRole<HTMLTextAreaElement>("textbox", { name: "YAML" });
  expect(yaml.value).toContain("# mine");
  await press("Continue");
  for (const count of [1, 2]) {
    await press("Save & enable");
    // One request for the list comes from opening the page and one more follows each save, so 2
    // are expected after the first and 3 after the second.
    await waitFor(() =>
      expect(service.requests.filter((request) => request === "GET /v1/artifacts")).toHaveLength(count + 1),
    );
  }
  // Built-in artifacts are in the same list and would spoil the count.
  const own = (await service.account.get("/v1/artifacts")).body.artifacts.filter(
    ({ builtin }: { builtin: boolean }) => !builtin,
  );
  // Two saves must leave a single record. Its source has to equal what the field shows at the end.
  expect(own).toMatchObject([{ name: "Tea", body: { content: "Likes tea" }, source_yaml: yaml.value }]);
});

it("edits a plain text of Corvane Desktop's library, and leaves it for the copy of a built-in", async () => {
  // A plain text has no YAML of its own; its name, tags and other details are sent beside it. The
  // tag and the off switch are there to be checked at the end.
  const text = {
    label: "prompt",
    slug: "tea",
    version: "1.0.0",
    name: "Tea",
    description: "",
    tags: ["drinks"],
  };
  const { id } = (
    await service.account.post("/v1/artifacts/texts", { ...text, source_yaml: "Green?", enabled: false })
  ).body.artifact;
  renderPage(EDITOR, { at: `/app/artifacts/${id}`, path: "/app/artifacts/:id?" });
  await screen.findByDisplayValue("Green?");
  // Saves twice, because the second save has to build on what the first one stored.
  for (const content of ["Black?", "White?"]) {
    fill(/^Reusable content/, content);
    await press("Save changes");
    await screen.findByText("Artifact saved.");
  }
  // Only the text may have changed. A save of this kind must neither drop the tags nor switch the
  // artifact on.
  expect((await service.account.get(`/v1/artifacts/${id}`)).body.artifact).toMatchObject({
    source_yaml: "White?",
    tags: ["drinks"],
    enabled: false,
  });
  // Pressed while the edited text is open: the editor must move on to the copy, which has an id of
  // its own.
  await userEvent.click(screen.getAllByTitle("Customize as copy")[0] as HTMLElement);
  await screen.findByDisplayValue("user/age-safe-topics-copy");
});

/**
 * Shared by several tests. It has a comment behind the name and rules that the form does not show,
 * so a careless rewrite would be noticed. It ends with a line break, so that tests can append a
 * comment line.
 */
const INSTALLED_RULE = `protocol: dwp-artifacts/v1
kind: policy
id: '@marketplace/no-mail'
version: 1.0.0
name: No mail # as its author calls it
description: Keeps addresses here
enforce: both
rules:
  - type: pii_block
    params: {categories: [email]}
    on_match: [{action: block}]
`;

it("a form sets its own keys only, a save takes the change that waits, and a switch and Delete stop the rule", async () => {
  const { account } = service;
  const { id } = (await account.post("/v1/dwp/import", { yaml: INSTALLED_RULE })).body;
  const load = async () => (await account.get(`/v1/artifacts/${id}`)).body.artifact;
  // The stored state before any change; the saved body is later compared with it key by key.
  const before = await load();
  const page = { at: `/app/artifacts/${id}`, path: "/app/artifacts/:id?" };
  const { unmount } = renderPage(EDITOR, page);
  await screen.findByDisplayValue("Keeps addresses here");
  screen.getByText(/This policy also holds rules, which only its YAML shows/);
  fill("Description", "Keeps every address here");
  // The text has a comment, so the form change waits behind this warning and has not been applied
  // yet.
  await screen.findByText(/YAML comments may move/);

  // The menu leads away, and Back shows what was typed.
  unmount();
  renderPage(EDITOR, page);
  await screen.findByDisplayValue("Keeps every address here");
  // A second change is made while the first one still waits. Saving must take both, without a
  // press on Continue.
  fill("Name", "No addresses");
  await press("Save & enable");
  await screen.findByText("Artifact saved and enabled.");
  const { body, source_yaml } = await load();
  // Apart from the name and the description, the body must equal the old one, the hidden rules
  // included.
  expect(body).toEqual({ ...before.body, name: "No addresses", description: "Keeps every address here" });
  expect(source_yaml).toContain("# as its author calls it");
  expect(draftStore.getState().byName.size).toBe(0);

  await press("Enabled", "switch");
  // The switch works on the service at once, without another save.
  await waitFor(async () => expect((await load()).enabled).toBe(false));
  await press("Delete");
  await userEvent.click(
    within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Delete" }),
  );
  await screen.findByRole("heading", { name: "New artifact" });
  // The empty editor alone would not prove the deletion, so the service is asked as well.
  expect((await account.get(`/v1/artifacts/${id}`)).status).toBe(404);
});

it.each(["stays", "leaves"])(
  "keeps what is typed while an artifact is being saved, also for one who %s",
  async (what) => {
    const { id } = (await service.account.post("/v1/dwp/import", { yaml: INSTALLED_RULE })).body;
    const page = { at: `/app/artifacts/${id}`, path: "/app/artifacts/:id?" };
    const { unmount } = renderPage(<ArtifactEditor />, page);
    await screen.findByDisplayValue("Keeps addresses here");
    fill("YAML", `${INSTALLED_RULE}# one\n`);
    // Holds the save back until the returned function is called, which gives the test time to type
    // in between.
    const answer = service.hold("POST /v1/dwp/import");
    await press("Save & enable");
    // Typed after the save was sent, so this text is not part of it and must survive as a draft.
    fill("YAML", `${INSTALLED_RULE}# two\n`);
    if (what === "leaves") unmount();
    // Marks the requests made so far. The list request awaited below must be a later one, which
    // shows that the end of the save was handled.
    const before = service.requests.length;
    answer();
    const load = async () => (await service.account.get(`/v1/artifacts/${id}`)).body.artifact;
    // The save stores the text as it was when the button was pressed, not the newer one.
    await waitFor(async () => expect((await load()).source_yaml).toContain("# one"));
    await waitFor(() => expect(service.requests.slice(before)).toContain("GET /v1/artifacts"));
    // For the case "leaves" the page is already gone; for "stays" it is closed here, so that both
    // open it anew and must find the draft.
    unmount();
    renderPage(<ArtifactEditor />, page);
    await screen.findByDisplayValue(/# two/);
    await press("Save & enable");
    await screen.findByText("Artifact saved and enabled.");
    expect((await load()).source_yaml).toContain("# two");
  },
);

it("a save that ends once another artifact is open leaves that one alone", async () => {
  const { account, hold } = service;
  const add = async (yaml: string) => (await account.post("/v1/dwp/import", { yaml })).body.id;
  const id = await add(INSTALLED_RULE);
  // Id, name and description all differ from the first rule, so the page shows clearly which of
  // the two is open.
  const otherId = await add(
    INSTALLED_RULE.replace("no-mail", "no-post").replace("No mail", "No post").replace("Keeps", "Holds"),
  );
  renderPage(EDITOR, { at: `/app/artifacts/${id}`, path: "/app/artifacts/:id?" });
  await screen.findByDisplayValue("Keeps addresses here");
  fill("YAML", `${INSTALLED_RULE}# one\n`);
  const answer = hold("POST /v1/dwp/import");
  await press("Save & enable");
  // Switches to the other rule while the save of the first is still held.
  await press(/No post/);
  await screen.findByDisplayValue("Holds addresses here");
  answer();
  await screen.findByText("Artifact saved and enabled.");
  fill("YAML", "half a text");
  // One key only: the finished save has cleared its own draft, and new typing belongs to the rule
  // that is open now.
  expect([...draftStore.getState().byName.keys()]).toEqual([`artifact:${otherId}`]);
  await press("Delete");
  // The question must name the open rule. If the late answer had brought the first one back, it
  // would ask about "No mail".
  await screen.findByText("Delete No post?");
});

it("a new artifact takes the place of a stored one only after a question", async () => {
  await service.account.post("/v1/dwp/import", { yaml: INSTALLED_RULE });
  renderPage(EDITOR);
  // Same id but another name, written in an editor that was opened for a new artifact.
  fill("YAML", INSTALLED_RULE.replace("No mail", "Mine"));
  await press("Save & enable");
  const dialog = within(await screen.findByRole("alertdialog"));
  dialog.getByText(/already holds "No mail" under this id/);
  // Checked while the question is still open: nothing may be replaced before the answer.
  expect(await listed("/policies")).toMatchObject([{ name: "No mail" }]);
  await userEvent.click(dialog.getByRole("button", { name: "Replace" }));
  await waitFor(async () => expect(await listed("/policies")).toMatchObject([{ name: "Mine" }]));
});

it("deletes a plain text of Corvane Desktop's library", async () => {
  const text = { label: "prompt", slug: "tea", version: "1.0.0", name: "Tea", description: "", tags: [] };
  const { id } = (
    await service.account.post("/v1/artifacts/texts", { ...text, source_yaml: "Green?", enabled: true })
  ).body.artifact;
  renderPage(EDITOR, { at: `/app/artifacts/${id}`, path: "/app/artifacts/:id?" });
  await screen.findByDisplayValue("Green?");
  await press("Delete");
  await userEvent.click(
    within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Delete" }),
  );
  await screen.findByRole("heading", { name: "New artifact" });
  // Plain texts are created through a route of their own, so their deletion is checked apart from
  // that of imported rules.
  expect((await service.account.get(`/v1/artifacts/${id}`)).status).toBe(404);
});

it("a new artifact that was begun outlasts the deletion of another one, without a question", async () => {
  const { id } = (await service.account.post("/v1/dwp/import", { yaml: INSTALLED_RULE })).body;
  const path = "/app/artifacts/:id?";
  // Opened without an id, so the draft belongs to the new artifact and not to a stored one.
  const { unmount } = renderPage(EDITOR, { at: "/app/artifacts", path });
  fill("YAML", "half a text");
  unmount();
  renderPage(EDITOR, { at: `/app/artifacts/${id}`, path });
  await screen.findByDisplayValue("Keeps addresses here");
  await press("Delete");
  await userEvent.click(
    within(await screen.findByRole("alertdialog")).getByRole("button", { name: "Delete" }),
  );
  // After the deletion the editor returns to the new artifact, which must show the begun text and
  // not an empty form. No second dialog is answered on the way, so one would stop the test.
  await screen.findByDisplayValue("half a text");
});

it.each([
  ["a rule", KIND_STARTER_TEMPLATES.policy?.[0]?.yaml ?? ""],
  ["a document that is only stored", "kind: memory\nid: user/tea\nname: Tea\nbody: {content: Likes tea}\n"],
])("saves %s again and again, but not over what the desktop changed meanwhile", async (_, yaml) => {
  const { account } = service;
  const stored = { kind: "memory", artifact_id: "user/tea", slug: "tea", body: {}, source_yaml: yaml };
  // The memory goes into the artifact store as it is, while the policy is imported. Both ways lead
  // to the same editor but give back the id in different places.
  const { id } = yaml.startsWith("kind: memory")
    ? (await account.post("/v1/artifacts", stored)).body.artifact
    : (await account.post("/v1/dwp/import", { yaml })).body;
  const load = async () => (await account.get(`/v1/artifacts/${id}`)).body.artifact;
  renderPage(EDITOR, { at: `/app/artifacts/${id}`, path: "/app/artifacts/:id" });
  // The usual normalizer trims the text and joins its white space, and YAML of several lines would
  // then not match. This one leaves it as it is.
  await screen.findByDisplayValue(yaml, { normalizer: (text) => text });
  // The second round fails if the page still sends the state from before its own first save.
  for (const comment of ["# one", "# two"]) {
    fill(/^YAML/, `${yaml}\n${comment}`);
    await userEvent.click(await screen.findByRole("button", { name: "Save & enable" }));
    await waitFor(async () => expect((await load()).source_yaml).toContain(comment));
  }

  // Plays the desktop with the newest revision, so the service accepts it. What the page knows is
  // out of date from here on.
  await account.patch(`/v1/artifacts/${id}`, { name: "From the window", revision: (await load()).revision });
  await userEvent.click(await screen.findByRole("button", { name: "Save & enable" }));
  // Whoever doesn't see the page hears it.
  expect((await screen.findByText(/was changed elsewhere/)).closest('[role="alert"]')).not.toBeNull();
  const { name, source_yaml: newest } = await load();
  expect(name).toBe("From the window");
  // Typed after the refusal, so there is something to discard. The page must then show the newest
  // stored text, not the one it had loaded before.
  fill(/^YAML/, `${yaml}\n# three`);
  await press("Discard changes");
  await screen.findByDisplayValue(newest, { normalizer: (text) => text });
});

// In the first header the encoded name wins over the plain one: %e2%82%ac is the euro sign in
// UTF-8 and %20 a space. The second keeps a space inside quotes, and the third ends at the
// semicolon.
it.each([
  [`attachment; filename="a.yml"; filename*=utf-8''%e2%82%ac%20rates`, "€ rates"],
  ['attachment; filename="a b.yml"', "a b.yml"],
  ["attachment; filename=a.yml; x=1", "a.yml"],
])("names a download after %s", (header, name) => expect(readFileName(header)).toBe(name));
