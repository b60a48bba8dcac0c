/*
 * Drives the marketplace and the pages around it as a user would, against a service that each test
 * starts for itself. A test first prepares data through the service's own functions or an
 * account's requests, then renders a page, clicks and types. It checks what the screen shows or
 * reads the stored state back through the account. The service has to be started before the page
 * is rendered, since the page loads its data at once. Failing or holding back a route must
 * likewise be set up before the request that it is meant for.
 */
import { screen, waitFor, within } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { createFeedback } from "#service/areas/catalogue/marketplace/feedback.ts";
import { createItems } from "#service/areas/catalogue/marketplace/items.ts";
import {
  approve,
  sampleManifest,
  sampleTemplate,
  submitFile,
  submitPrompt,
  submitTemplate,
} from "#service/areas/catalogue/marketplace/testing/submissions.ts";
import { createAccounts } from "#service/services/accounts.ts";
import { register } from "#service/testing/testCloud.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { ThemeProvider } from "../../../theme/index.ts";
import Marketplace from "../Marketplace.tsx";
import PersonasSettings from "../PersonasSettings.tsx";
import PromptDetailPage from "../PromptDetailPage.tsx";
import PromptPublishPage from "../PromptPublishPage.tsx";
import PromptsPage from "../PromptsPage.tsx";
import { PromptTestDialog } from "../prompts/PromptTestDialog.tsx";

/**
 * The kind is an optional part of the path, so "/persona?featured=true" and "?source=community"
 * both land on this route.
 */
const open = (at: string) =>
  renderPage(
    <ThemeProvider>
      <Marketplace />
    </ThemeProvider>,
    { at: `/app/marketplace${at}`, path: "/app/marketplace/:kindSlug?" },
  );
/**
 * Waits for the text to appear and fails if two elements carry it, so a label that occurs twice
 * needs a narrower query.
 */
const press = async (text: string | RegExp) => userEvent.click(await screen.findByText(text));
const view = async (name: string) => userEvent.click(await screen.findByLabelText(`View ${name}`));
/**
 * Gives the names in the order of the cards. An empty list yields [], while a missing list throws,
 * which waitFor takes as a reason to try again.
 */
const listed = () =>
  within(screen.getByTestId("marketplace-list"))
    .queryAllByLabelText(/^View /)
    .map((card) => card.getAttribute("aria-label")?.replace("View ", ""));

test("a category narrows its kind, and staff picks can be cleared", async () => {
  await startTestService();
  open("/persona?featured=true");
  await waitFor(() => expect(listed()).toEqual(["Aria", "Sage", "Iris"]));
  // Quellen is not among the three staff picks above, so its appearance further down shows that
  // the filter was really lifted.
  await press("Staff Picks ×");
  await userEvent.click(screen.getByText("Research", { selector: "button" }));
  await waitFor(() => expect(listed()).toEqual(["Sage", "Quellen"]));
  expect(screen.queryByText("Most Popular")).toBeNull();
});

test("a list that failed to load says so and does not look empty", async () => {
  // With the community as source, loadCatalogue asks this route and not the one for templates.
  (await startTestService()).fail("GET /v1/marketplace/items");
  open("?source=community");
  await screen.findByText("That did not work.");
  // Checked only after the error has appeared; before that the text would be missing anyway and
  // the check would prove nothing.
  expect(screen.queryByText("No templates found.")).toBeNull();
});

test("reviews come in pages, strangers' markup stays text, and no handle passes for the product's", async () => {
  const { cloud } = await startTestService();
  const author = await register(cloud, "corvane@example.org");
  // The account takes the product's own name, and the drawer must still show a handle made from
  // the first six characters of the id.
  cloud.use(createAccounts).setName(author.id, "Corvane");
  const item = cloud.use(createItems).get({ slug: approve(cloud, await submitTemplate(author)) });
  // Two more than the 20 of a page, hence the "2 remaining" on the button.
  for (let at = 0; at < 22; at++) {
    // Moving the clock gives the reviews different times, so their order is settled and Review 0,
    // the oldest, ends up on the second page.
    cloud.clock.now += 5_000;
    cloud
      .use(createFeedback)
      .rate((await register(cloud, `r${at}@example.org`)).id, item, 5, `<b>Review ${at}</b>`);
  }
  open("?source=community");
  await view("Sea metaphors");
  await press("Load more (2 remaining)");
  // The tags have to be found as plain characters. If they were rendered as markup, no element
  // would have this text.
  await screen.findByText("<b>Review 0</b>");
  screen.getByText(`guideline · @user-${author.id.slice(0, 6)}`);
  expect([screen.queryByText(/Load more/), screen.queryByText("✓ verified")]).toEqual([null, null]);
});

test("a stranger's pack can be read before it is installed", async () => {
  const { cloud } = await startTestService();
  const author = await register(cloud, "kim@example.org");
  // The member is approved first, because the pack refers to it by the slug that approve returns.
  const constituent_slugs = [approve(cloud, await submitTemplate(author))];
  const pack = { kind: "pack", id: "tide-kit", name: "Tide kit", body: { constituent_slugs } };
  approve(cloud, await submitTemplate(author, pack));
  open("?source=community");
  await view("Tide kit");
  // The pack's own body holds nothing but slugs, so this sentence is expected from the member's
  // document.
  await screen.findByText(/Explain with ships and tides\./);
});

test("what is typed while a comment is on its way stays", async () => {
  const { cloud, account, hold } = await startTestService();
  const slug = approve(cloud, await submitTemplate(account));
  open("?source=community");
  await view("Sea metaphors");
  const field = screen.getByLabelText<HTMLTextAreaElement>("Comment");
  await userEvent.type(field, "Aye");
  // The answer is held back until goOn is called, which opens the gap in which the second text is
  // typed. It must be set up before the comment is posted.
  const goOn = hold(`POST /v1/marketplace/items/${slug}/1.0.0/comments`);
  await press("Post comment");
  await userEvent.type(field, " And more");
  goOn();
  await screen.findByText("Aye");
  // Just the "Aye" that was sent is taken out; the leading space belongs to what was typed later.
  expect(field.value).toBe(" And more");
});

test("saving a pack first previews it, and the dialog is empty afterwards", async () => {
  const { account } = await startTestService();
  // The guideline is installed first so that the dialog has something to offer for the pack.
  await account.post("/v1/templates/guideline-be-concise/install");
  open("?source=community");
  await press("✦ Compose pack");
  await userEvent.type(screen.getByLabelText("Pack name"), "Morning");
  await press("Be concise");
  await screen.findByText("No sources yet");
  await press("Save pack");
  // Waiting for the preview makes sure that the first press has been dealt with before the stored
  // packs are read.
  await screen.findByText(/artifact_refs/);
  expect((await account.get("/v1/packs")).text).not.toContain("Morning");
  // The same button now saves, as the preview has been seen.
  await press("Save pack");
  await waitFor(() => expect(screen.queryByText("Compose a pack")).toBeNull());
  expect((await account.get("/v1/packs")).text).toContain("Morning");
  await press("✦ Compose pack");
  // A draft that survived the save would show "Morning" here.
  expect(screen.getByLabelText<HTMLInputElement>("Pack name").value).toBe("");
});

test("a saved draft takes the place of a typed submission only after the question", async () => {
  const { account } = await startTestService();
  await account.post("/v1/templates", sampleTemplate({ id: "my-draft", name: "Saved draft" }));
  open("?source=community");
  await press("+ Submit");
  // A function, so that the field is looked up and read afresh for each check.
  const name = () => screen.getByLabelText<HTMLInputElement>("Name").value;
  await userEvent.type(screen.getByLabelText("Name"), "Typed");
  await press("Open");
  // Refusing the question has to leave the typed name alone.
  await press("Cancel");
  expect(name()).toBe("Typed");
  await press("Open");
  await press("Replace");
  await waitFor(() => expect(name()).toBe("Saved draft"));
});

test("two tabs with a new version of one prompt lose nothing of each other", async () => {
  const { account } = await startTestService();
  const slug = await submitPrompt(account, { visibility: "unlisted" });
  renderPage(<PromptPublishPage />, { at: `/p?update=${slug}`, path: "/p" });
  // Waits until the stored text is in the field, as typing earlier could be overwritten by it.
  const body = await screen.findByLabelText<HTMLTextAreaElement>(/^Prompt body/);
  await userEvent.type(body, " Mine.");
  // Plays the second tab: it publishes a new name and body while the page still holds the first
  // version.
  await submitPrompt(account, { updates: slug, name: "Renamed elsewhere", body: "Theirs, which is longer." });
  await press("Publish prompt");
  await screen.findByText(/changed elsewhere/);
  await press("Keep mine");
  await press("Publish prompt");
  const find = async () => (await account.get(`/v1/marketplace/items/${slug}/latest`)).body;
  // The versions run from 1.0.0 over the other tab's 1.1.0 to 1.2.0. The name was not touched on
  // this page, so the other tab's stays; the body was, so "Keep mine" wins there.
  await waitFor(async () =>
    expect(await find()).toMatchObject({
      version: "1.2.0",
      name: "Renamed elsewhere",
      body: "Sum up the contract in plain words, and list every deadline. Mine.",
    }),
  );
});

test("saved drafts that could not be loaded do not look as if there were none", async () => {
  // Only the drafts fail; the list behind the dialog still loads, so the message must come from
  // the dialog.
  (await startTestService()).fail("GET /v1/templates/submissions");
  open("?source=community");
  await press("+ Submit");
  await screen.findByText("That did not work.");
});

test("a privacy pack is uninstalled only after the question, also once it was withdrawn", async () => {
  const { cloud, account } = await startTestService();
  const slug = approve(cloud, await submitFile(account, sampleManifest()));
  await account.post(`/v1/pseudonymize/packs/${slug}/install`);
  // Once withdrawn, the pack is no longer listed by the marketplace. It can appear below only
  // because loadCatalogue adds installed packs that are missing from the list.
  await account.delete(`/v1/marketplace/items/${slug}`);
  const installed = async () => (await account.get("/v1/pseudonymize/packs/installed")).body.packs;
  open("?kind=pseudonymizer-pack");
  await view("Clinic numbers");
  await press("Uninstall");
  await press("Cancel");
  // Read from the service and not from the screen, so a request sent too early would be noticed.
  expect(await installed()).toHaveLength(1);
  await press("Uninstall");
  // While the question is open, the word stands on the button behind it as well, so the search is
  // limited to the dialog.
  await userEvent.click(within(screen.getByRole("alertdialog")).getByText("Uninstall"));
  await waitFor(async () => expect(await installed()).toEqual([]));
});

test("prompts come 24 to a page, and another sort starts at the first", async () => {
  const { cloud, account } = await startTestService();
  // One more than a page holds. Prompt 0 was made first and is the one that falls onto the second
  // page.
  for (let at = 0; at < 25; at++) approve(cloud, await submitPrompt(account, { name: `Prompt ${at}` }));
  renderPage(<PromptsPage />, { at: "/?tab=prompts&category=legal" });
  await press("Next →");
  await screen.findByText("Prompt 0");
  expect(screen.queryByText("Next →")).toBeNull();
  // Pressed on page 2 on purpose; keeping the page number would ask for a page of the new order
  // that the user never chose.
  await press("Downloads");
  await screen.findByText("Page 1");
});

test("who tries a prompt reads that their model on this computer is off, and of no missing key", async () => {
  const { cloud, account } = await startTestService();
  const slug = approve(cloud, await submitPrompt(account));
  // A key for another vendor is lent, so the message must come from the default model chosen below
  // and not from a look at the keys.
  await account.post("/v1/byok/lend", { endpoints: { openai: { api_key: "sk-of-ada" } } });
  const default_model = { vendor: "ollama", model_id: "qwen3:8b" };
  await account.post("/v1/account/preferences", { default_model });
  renderPage(<PromptTestDialog slug={slug} onClose={() => {}} onGraded={() => {}} />);
  await userEvent.type(screen.getByLabelText("Sample input"), "Pay by May");
  await press("Run");
  await screen.findByText(/Ollama has no model qwen3:8b ready/);
});

test("a slug in the address cannot aim a request elsewhere", async () => {
  const { requests } = await startTestService();
  // The router decodes the slug to "../user?". Put into a path as it is, that would change the
  // route and start a query.
  renderPage(<PromptDetailPage />, { at: "/p/..%2Fuser%3F", path: "/p/:slug" });
  await press("Save");
  await screen.findByText("There is no such item.");
  // The last request still carries the slug encoded as one segment, so it reached the save route
  // and found no item.
  expect(requests.at(-1)).toBe("POST /v1/marketplace/items/..%2Fuser%3F/1.0.0/save");
});

test("a profile is made, loses its description, gets an avatar and is deleted", async () => {
  const { account } = await startTestService();
  // Index 1 is the first persona of one's own; the built-in one comes before it. The function
  // reads the state anew at each call.
  const stored = async () => (await account.get("/v1/corvane/personas")).body.personas[1];
  renderPage(<PersonasSettings />);
  await userEvent.click((await screen.findAllByText("+ New persona"))[0] as HTMLElement);
  // Unquoted, "yes" can be read as a boolean in YAML, so the stored source has to put the name in
  // quotes.
  await userEvent.type(screen.getByLabelText("Name"), "yes");
  await userEvent.type(screen.getByLabelText("Description (optional)"), "Agrees");
  await press("Create persona");
  await press("Edit");
  // An emptied field must be stored as null, not kept at its old text.
  await userEvent.clear(screen.getByLabelText("Description (optional)"));
  await press("Save changes");
  await waitFor(async () => expect(await stored()).toMatchObject({ name: "yes", description: null }));
  // The lookahead with the s flag scans all lines, so the old description may stand nowhere in the
  // source.
  expect((await account.get(`/v1/artifacts/${(await stored()).id}`)).body.artifact.source_yaml).toMatch(
    /^(?!.*Agrees).*name: "yes"/s,
  );

  // The second avatar button belongs to the new persona, in the same order as the stored list.
  await userEvent.click(screen.getAllByLabelText("Change avatar")[1] as HTMLElement);
  await userEvent.click(await screen.findByLabelText("Orb"));
  await waitFor(() => expect(document.querySelector('.persona-card [fill="#e879f9"]')).not.toBeNull());
  expect((await stored()).avatar_ref).toBe("orb");

  await press("Delete");
  await screen.findByText("Really delete?");
  // The first press only brings up the question; this one confirms it.
  await press("Delete");
  await screen.findByText("No custom personas yet");
  // The built-in persona refuses deletion at the service too, not just on the page.
  expect((await account.delete("/v1/corvane/personas/corvane-default")).status).toBe(403);
});

test("the question before a persona is deleted names the playbooks that use it", async () => {
  const { account } = await startTestService();
  const { id } = (await account.post("/v1/corvane/personas", { name: "Critic" })).body;
  // The step points to the persona by id, and that link is what the question has to discover.
  const steps = [{ kind: "persona", ref_id: id, name: "Critic", order: 0 }];
  await account.post("/v1/playbooks", { name: "Review", description: "", steps });
  renderPage(<PersonasSettings />);
  await press("Delete");
  await screen.findByText(/^Really delete\? The playbook "Review" uses it/);
});
