/** The window's library and marketplace, and the web app's, as one. */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { defaultForm } from "#common/dwp/artifactForm.ts";
import { formToYaml } from "#common/dwp/writeArtifact.ts";
import type { Payload } from "#core/bridge/contract.ts";
import { createArtifactLibraryProvider } from "#core/runtime/artifactLibrary.ts";
import { startTestVendors } from "#node/vendors/testing/testVendors.ts";
import { approve, submitTemplate } from "#service/areas/catalogue/marketplace/testing/submissions.ts";
import { keysFor } from "#service/areas/chat/testing/chatScene.ts";
import { register } from "#service/testing/testCloud.ts";
import { startComputer, startService } from "./testing/computers.ts";

/**
 * The content is no YAML mapping, and its leading spaces and final line break are deliberate: the
 * web has to give them back unchanged.
 */
const GEESE: Payload<"artifacts.create"> = {
  slug: "geese",
  version: "1.0.0",
  kind: "guideline",
  name: "About geese",
  description: "",
  tags: ["birds"],
  content: "  Mention: geese.\n",
  status: "published",
};
const BRIEF = { slug: "brief", version: "1.0.0" };
/**
 * Long enough to show if an edit in the window were to save a shortened description: all 1,500
 * characters are expected back.
 */
const LONG_DESCRIPTION = "d".repeat(1_500);
/**
 * The comment on top has two uses. It must survive an edit of the name, and its words are what the
 * sign-out test looks for in the computer's files.
 */
const BRIEF_YAML = `# Written by hand
meta:
  tesk: 0.3.0
  kind: guideline
  id: "@me/brief"
  version: 1.0.0
  description: ${LONG_DESCRIPTION}
shape:
  instructions: Be brief.
`;

/**
 * Starts vendors, a service and a computer for one test. With signedIn false the computer has no
 * account yet, and the test calls signIn when it needs one, while the browser can use the account
 * from the start.
 */
async function openLibrary({ signedIn = true } = {}) {
  const vendors = await startTestVendors();
  onTestFinished(() => vendors.stop());
  const cloud = startService({ vendorOrigins: vendors.origins });
  const computer = await startComputer(cloud);
  const { daemon, browser } = computer;
  if (signedIn) await computer.signIn();
  const library = createArtifactLibraryProvider(daemon.client);
  const list = () => library.list({ kind: "all", query: "", limit: 200 });
  return {
    ...computer,
    cloud,
    library,
    list,
    // The list also holds artifacts that aren't the user's own, which would make the expected
    // lists depend on them.
    listOwn: async () => (await list()).artifacts.filter(({ owned }) => owned),
    listOnWeb: async () =>
      (await browser.get("/v1/artifacts")).body.artifacts.filter((one: { builtin: boolean }) => !one.builtin),
    /** Opens an artifact as the window's form does, and gives what saves the form. */
    async open(identity: Payload<"artifacts.get">) {
      await list();
      // The revision is kept from the moment of opening. A save that comes after someone else's
      // change therefore still sends the old one and can be refused.
      const { artifact, content, revision = "" } = await library.get(identity);
      // The changes come last and win over what was opened; whatever they don't name is sent back
      // as it was.
      return (changes: Partial<typeof GEESE>) =>
        library.update({ ...artifact, content, revision, ...changes });
    },
    /** The request that the vendor gets for a turn of the web chat. */
    async askOnWeb(): Promise<string | undefined> {
      // Resetting first keeps an earlier turn's request from being taken for this one. The result
      // is undefined if the vendor was not asked.
      vendors.reset();
      await browser.post("/v1/orchestrate", {
        prompt: "Hello",
        mode: "single",
        endpoints: keysFor("openai"),
      });
      return vendors.questions.at(-1)?.raw;
    },
  };
}

test("a text from the window stands on the web in each version, is applied nowhere, and is edited on both sides", async () => {
  const { library, browser, listOnWeb, open, askOnWeb } = await openLibrary();
  expect(await library.create(GEESE)).toMatchObject({
    synced: true,
    artifact: { synced: true, kind: "guideline" },
  });
  await expect(library.create(GEESE)).rejects.toThrow("already in the library");
  // The slug and the version together identify an artifact: 1.0.0 can't be created twice, but
  // 1.1.0 stands beside it.
  await library.create({ ...GEESE, version: "1.1.0", status: "draft" });
  // The web lists the later version first, and the names given here rely on that.
  const [draft, first] = await listOnWeb();
  expect([draft, first]).toMatchObject([
    { version: "1.1.0", enabled: false },
    { name: "About geese", tags: ["birds"], source_yaml: GEESE.content },
  ]);
  expect(await askOnWeb()).not.toMatch(/geese/);

  // Opened before the web's edit and saved after it, so it holds an outdated revision. Saving must
  // fail, or "Ducks" would be overwritten without notice.
  const saveStale = await open(GEESE);
  await browser.send("PATCH", `/v1/artifacts/${first.id}`, {
    source_yaml: "Ducks",
    revision: first.revision,
  });
  await expect(saveStale({ content: "Swans" })).rejects.toThrow("changed elsewhere");
  expect(await library.get(GEESE)).toMatchObject({ content: "Ducks", webUse: "stored" });
  // Opening again fetches the current revision, so the save succeeds. It changes the name alone
  // and sends "Ducks" back as the content.
  expect(await (await open(GEESE))({ name: "Ducks" })).toMatchObject({ synced: true });

  expect(await library.revoke(GEESE)).toEqual({ revoked: true, synced: true });
  expect(await library.remove(draft)).toEqual({ deleted: true, synced: true });
  expect(await listOnWeb()).toEqual([]);
  // Revoking leaves something behind that removing a draft doesn't need: the same slug and version
  // can't be created again.
  await expect(library.create(GEESE)).rejects.toThrow("was revoked");
});

test("the window edits a rule of the web app without damaging it, and a draft is switched off there", async () => {
  const { library, browser, daemon, listOnWeb, listOwn, open, askOnWeb } = await openLibrary();
  await browser.post("/v1/dwp/import", { yaml: BRIEF_YAML });
  expect(await listOwn()).toMatchObject([{ ...BRIEF, kind: "guideline", synced: true }]);
  expect(await library.get(BRIEF)).toMatchObject({
    content: BRIEF_YAML,
    instructions: "Be brief.",
    webUse: "applied",
  });

  // Neither text may be saved: the first is no YAML mapping, the second gives the artifact another
  // id. The pattern accepts either message.
  for (const content of ["Just words", BRIEF_YAML.replace("@me/brief", "@me/other")])
    await expect((await open(BRIEF))({ content })).rejects.toThrow(/YAML mapping|keep its kind/);
  // The name is changed in the form and the instructions in the YAML. Both must end up in the one
  // saved source, below the untouched comment.
  await (await open(BRIEF))({ name: "Terse", content: BRIEF_YAML.replace("Be brief.", "Be terse.") });
  expect(await listOnWeb()).toMatchObject([
    {
      name: "Terse",
      description: LONG_DESCRIPTION,
      source_yaml: expect.stringMatching(/^# Written.*name: Terse/s),
    },
  ]);
  expect(await askOnWeb()).toMatch(/Be terse/);
  await daemon.connect();
  await daemon.client.request("ORCHESTRATE_CHAT", { prompt: "Hello", mode: "single" });
  // The lookahead searches the whole request, line breaks included, for the rule and fails if it
  // is there. Requiring "Hello" as well makes sure that this is the right question.
  expect(daemon.questions.at(-1)?.raw).toMatch(/^(?!.*Be terse).*Hello/s);

  // Draft here means disabled on the web: the rule stays in the library but is left out of the
  // next question. An import with enable set publishes it again.
  await (await open(BRIEF))({ status: "draft" });
  expect((await library.get(BRIEF)).webUse).toBe("switched-off");
  expect(await askOnWeb()).not.toMatch(/Be terse/);
  await browser.post("/v1/dwp/import", { yaml: BRIEF_YAML, enable: true });
  expect(await listOwn()).toMatchObject([{ status: "published" }]);

  await library.revoke(BRIEF);
  // A revoked version can't come back through the web's import either, which answers with a
  // conflict.
  expect((await browser.post("/v1/dwp/import", { yaml: BRIEF_YAML })).status).toBe(409);
});

test("a persona that is edited in the window changes the web app's profile", async () => {
  const { browser, listOwn, open } = await openLibrary();
  const form = { ...defaultForm("persona"), id: "pirate", name: "Pirate", instructions: "Say arr." };
  const source_yaml = formToYaml("persona", form);
  await browser.post("/v1/artifacts", {
    kind: "persona",
    slug: "pirate",
    name: "Pirate",
    body: {},
    source_yaml,
  });
  const save = await open({ slug: "pirate", version: "1.0.0" });
  // The name comes from the form and the new instructions from the YAML, and the web's profile has
  // to show both.
  await save({ name: "Captain", content: source_yaml.replace("Say arr.", "Say ahoy.") });
  expect(await listOwn()).toMatchObject([{ name: "Captain" }]);
  expect((await browser.get("/v1/corvane/personas")).text).toMatch(/Captain.*Say ahoy/);
});

test("a persona that the window keeps as a draft answers no longer, until it is chosen again", async () => {
  const { browser, library, listOwn, open, askOnWeb } = await openLibrary();
  const pirate = { name: "Pirate", description: "Say arr." };
  const { id } = (await browser.post("/v1/corvane/personas", pirate)).body;
  // Activating is what makes the web chat use a persona. Called a second time below, it must also
  // undo the draft status that the window gave it.
  const choose = () => browser.post(`/v1/corvane/personas/${id}/activate`);
  await choose();
  expect(await askOnWeb()).toMatch(/Say arr/);
  // The fallback only gives the variable a type without undefined; the test needs the persona that
  // was just made.
  const [persona = BRIEF] = await listOwn();
  await (await open(persona))({ status: "draft" });
  expect((await library.get(persona)).webUse).toBe("switched-off");
  expect(await askOnWeb()).not.toMatch(/Say arr/);
  await choose();
  expect(await askOnWeb()).toMatch(/Say arr/);
});

test("this computer's artifacts stay beside the account's, whose copy answers offline and goes at sign-out", async () => {
  const { library, list, listOwn, listOnWeb, browser, daemon, line, signIn, signOut } = await openLibrary({
    signedIn: false,
  });
  // Takes the slug and version of the account's rule on purpose, so that the two would collide if
  // they were told apart by these alone.
  expect(await library.create({ ...GEESE, ...BRIEF })).toMatchObject({ synced: false });
  await browser.post("/v1/dwp/import", { yaml: BRIEF_YAML });
  await signIn();
  await daemon.syncAccount();

  line.cut();
  // After a restart with the line cut, the list can come only from what the computer has stored,
  // which is why the account is reported as a copy.
  await daemon.restart();
  expect((await list()).account).toBe("copy");
  const [theirs = BRIEF, ours] = await listOwn();
  // The account's artifact gets a longer slug that begins with "brief:", while the local one keeps
  // the plain slug. Each can then be opened without meaning the other.
  expect(theirs).toMatchObject({ slug: expect.stringMatching(/^brief:/), synced: true });
  expect([ours?.slug, ours?.synced]).toEqual(["brief", undefined]);
  expect((await library.get(theirs)).content).toBe(BRIEF_YAML);
  await expect(library.remove(theirs)).rejects.toThrow("can't be reached");
  // While signed in but offline, a new artifact is refused and not quietly kept on this computer.
  await expect(library.create(GEESE)).rejects.toThrow("can't be reached");
  await line.mend();

  await daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode: true });
  await expect(library.remove(theirs)).rejects.toThrow("local only");
  // In local mode creating works, but stays here. That makes three of the user's own: the
  // account's brief, the local brief and the local geese.
  expect(await library.create(GEESE)).toMatchObject({ synced: false });
  expect(await listOwn()).toHaveLength(3);
  await daemon.client.request("SET_PRIVACY_SETTINGS", { localPrivateMode: false });
  await daemon.syncAccount();
  // Leaving local mode and syncing doesn't upload what was created meanwhile; the web still has
  // its one rule.
  expect(await listOnWeb()).toMatchObject([{ source_yaml: BRIEF_YAML }]);

  await signOut();
  // With the account's copy gone, the local brief and geese are left, hence a total of 2.
  expect(await list()).toEqual({ artifacts: await listOwn(), total: 2 });
  await daemon.restart();
  // Goes through every file below the daemon's folder, whatever its format, for words that only
  // the account's rule contains. The file's name is passed along so that a failure tells where
  // they remained.
  for (const file of readdirSync(daemon.folder, { recursive: true, withFileTypes: true }))
    if (file.isFile())
      expect(readFileSync(join(file.parentPath, file.name)).includes("Written by hand"), file.name).toBe(
        false,
      );
});

test("an unchanged library is not sent again", async () => {
  const { browser } = await openLibrary({ signedIn: false });
  const { revision } = (await browser.get("/v1/artifacts")).body;
  // Sends the revision that the client already has. An empty answer means that nothing changed
  // since; after the import the same revision has to bring artifacts again.
  const ask = async () => (await browser.get(`/v1/artifacts?known=${revision}`)).body.artifacts;
  expect(await ask()).toEqual([]);
  await browser.post("/v1/dwp/import", { yaml: BRIEF_YAML });
  expect(await ask()).not.toEqual([]);
});

test("the marketplace is the account's when signed in, and offers the same built-in texts without one", async () => {
  const { cloud, library, listOwn, browser, signIn, askOnWeb } = await openLibrary({ signedIn: false });
  const browse = async () => (await library.browseMarketplace({ kind: "all", query: "", page: 1 })).items;
  const offline = await browse();
  expect(offline).toHaveLength(8);
  await signIn();
  const online = await browse();
  expect(online.length).toBeGreaterThan(40);
  // Each offline entry must appear in the account's marketplace with equal fields, so signing in
  // adds to the offer and alters none of it.
  expect(online).toEqual(expect.arrayContaining([...offline]));

  const plain = { slug: "guideline-plain-language", version: "1.0.0" };
  expect(await library.install(plain)).toEqual({ installed: true, kind: "guideline", ...plain });
  expect(await listOwn()).toMatchObject([{ ...plain, synced: true, source: "marketplace" }]);
  expect((await library.get(plain)).instructions).toMatch(/^Write so that a busy reader/);
  // Installing is enough for the web chat to apply the guideline; no separate step enables it.
  expect(await askOnWeb()).toMatch(/a busy reader/);
  expect((await browser.get("/v1/templates?installed=true")).body).toMatchObject([
    { ...plain, downloads: 1 },
  ]);
  // The one installation is counted as downloads on the web and as installs in the window.
  expect((await browse())[0]).toMatchObject({ ...plain, installs: 1 });

  const author = await register(cloud, "kim@example.org");
  const body = { constituent_slugs: [approve(cloud, await submitTemplate(author))] };
  // The pack names an approved template as its member. The window refuses to install it, and the
  // library keeps just the guideline from before.
  const pack = approve(cloud, await submitTemplate(author, { kind: "pack", id: "tide-kit", body }));
  await expect(library.install({ slug: pack, version: "1.0.0" })).rejects.toThrow(
    "shows what its members say",
  );
  expect(await listOwn()).toHaveLength(1);
});
