/** The way of an item, from its author to the vendor's request of whoever installs it. */

import { beforeAll, describe, expect, test } from "vitest";
import type { ModerationQueueItem } from "#common/api/admin/moderation.ts";
import type { Artifact } from "#common/api/artifacts.ts";
import { listBlanks } from "#common/catalogue/blanks.ts";
import { BUILTIN_CATALOGUE } from "#common/catalogue/builtIn.ts";
import { writeUnseen } from "#common/testing/writeUnseen.ts";
import { createArtifacts } from "../../../services/artifacts/artifacts.ts";
import { BUILT_IN_ARTIFACTS } from "../../../services/artifacts/builtIn.ts";
import { validateDocument } from "../../../services/artifacts/validate.ts";
import { parseYamlMapping } from "../../../services/artifacts/yaml.ts";
import { createAudit } from "../../../services/audit.ts";
import { createDeparture } from "../../../services/departure.ts";
import { register } from "../../../testing/testCloud.ts";
import { type ChatUser, keysFor, setUpChatScene } from "../../chat/testing/chatScene.ts";
import { BUILT_IN_LISTINGS } from "./builtInListings.ts";
import {
  approve,
  samplePrompt,
  sampleTemplate,
  submitFile,
  submitPrompt,
  submitTemplate,
} from "./testing/submissions.ts";

const scene = setUpChatScene();
/**
 * Made before the first test and shared by them. No step here grants this account any rights, yet
 * approving, rejecting and deleting another's comment all go through it, so it has to be an
 * administrator as soon as the scene makes it.
 */
let admin: ChatUser;
beforeAll(async () => {
  admin = await scene.newUser();
});

const DAY_MS = 24 * 60 * 60 * 1_000;
/**
 * The two accounts are made one after the other. The "as const" makes the result a pair and not an
 * array of any length, so that taking it apart gives two users that cannot be undefined.
 */
const newUsers = async () => [await scene.newUser(), await scene.newUser()] as const;
/**
 * Approves directly in the cloud instead of through the administrator's route, and hands on the
 * slug that approve() returns at once, without a promise. The first test goes through the route
 * itself.
 */
const publish = async (author: ChatUser, fields: object) =>
  approve(scene.cloud, await submitTemplate(author, fields));
/**
 * Returns the whole response and checks nothing. A refused installation therefore passes silently
 * unless the caller looks at the status, or at what the vendor gets afterwards.
 */
const install = (user: ChatUser, slug: string, answers?: object) =>
  user.post(`/v1/templates/${slug}/install`, { answers });
/** For the blanks of all built-in items. */
const ANSWERS = Object.fromEntries(
  BUILT_IN_LISTINGS.flatMap(({ body }) => listBlanks(body)).map((name) => [name, `my ${name.toLowerCase()}`]),
);
const slugsOf = (items: { slug: string }[]) => items.map(({ slug }) => slug);

/** What the vendor got, or the code of the refusal. */
async function send(user: ChatUser, prompt = "Hello"): Promise<string> {
  // A refused question yields a bare code such as "policy_blocked", which is why some patterns
  // below are anchored at both ends. Otherwise the result is the last question any account sent,
  // so nothing else may ask between these two lines.
  const { body } = await user.ask({ prompt });
  return body.error ?? scene.lastQuestion().raw;
}

test("one account submits, an administrator approves, another finds, installs, rates and comments", async () => {
  const [author, reader] = await newUsers();
  const slug = await submitTemplate(author);
  const item = `/v1/marketplace/items/${slug}/1.0.0`;
  // The same search runs before approval, after it and after the installations, so a different
  // result can come only from the item's state.
  const find = async () => (await reader.get("/v1/templates?q=TIDES%20to")).body;
  expect([await find(), (await reader.get(item)).status, (await install(reader, slug)).status]).toEqual([
    [],
    404,
    404,
  ]);

  // An array given to toMatchObject must match in length too, so this also says that nothing else
  // waits in the queue. A submission left pending by an earlier test would break it.
  expect((await admin.get("/v1/templates/admin/queue")).body).toMatchObject([
    { slug, body: { body: "Explain with ships and tides." } },
  ]);
  await admin.post(`/v1/templates/admin/${slug}/approve`);
  expect((await author.get("/v1/notifications")).text).toContain("Your submission was approved");
  expect(await find()).toMatchObject([
    { slug, source: "community", downloads: 0, avg_rating: null, verified: false },
  ]);

  // The reader installs by both routes, yet the item later shows one download: the figure counts
  // who has it, not how often it was installed.
  await reader.post(`/v1/marketplace/install/${slug}/1.0.0`);
  await install(reader, slug);
  expect(await send(reader)).toContain("ships and tides");
  expect(await send(author)).not.toContain("ships and tides");

  // One account has one rating per item. The last stars replace the earlier ones, while the review
  // given with the second rating outlives the third, which brings none. With the administrator's 5
  // that makes (4 + 5) / 2 = 4.5 from two ratings, not four.
  await reader.post(`${item}/rate`, { stars: 1 });
  await reader.post(`${item}/rate`, { stars: 5, review: " Good " });
  await reader.post(`${item}/rate`, { stars: 4 });
  expect((await admin.post(`/v1/marketplace/rate/${slug}`, { rating: 5 })).body).toEqual({
    avg_rating: 4.5,
    rating_count: 2,
  });
  // With one review to a page, the second page holds the reader's, its text trimmed, while total
  // still counts both.
  expect((await author.get(`${item}/reviews?page=2&limit=1`)).body).toMatchObject({
    total: 2,
    reviews: [{ rating: 4, review: "Good" }],
  });

  // Each call writes a new comment and returns its path. Of the three written below, the author of
  // the item may not delete the first, and the reader and the administrator delete one each, so
  // one is left.
  const comment = async () =>
    `${item}/comments/${(await reader.post(`${item}/comments`, { comment: "Aye" })).body.id}`;
  expect((await author.delete(await comment())).status).toBe(403);
  expect([
    (await reader.delete(await comment())).status,
    (await admin.delete(await comment())).status,
  ]).toEqual([200, 200]);
  expect((await author.get(`${item}/comments`)).body.comments).toHaveLength(1);
  expect(await find()).toMatchObject([{ downloads: 1, rating_count: 2 }]);

  // With the account go its installation and its rating: of 4 and 5 only the administrator's 5
  // remains. A fresh browser reads the page, so this is also what a visitor sees who is not signed
  // in.
  await reader.delete("/v1/auth/me", { confirm: "DELETE" });
  expect((await scene.cloud.browser().get(item)).body).toMatchObject({
    install_count: 0,
    rating: 5,
    rating_count: 1,
  });
  // When an author deletes the account, the item leaves the search even for an administrator.
  await author.delete("/v1/auth/me", { confirm: "DELETE" });
  expect((await admin.get("/v1/marketplace/search?q=tides")).body.items).toEqual([]);
});

test("what was published bears its author's present name", async () => {
  const author = await scene.newUser();
  const rename = (display_name: string) => author.post("/v1/account/preferences", { display_name });
  await rename("Vera Lind");
  const slug = await publish(author, { id: "sonnets" });
  // Nothing is submitted again between the two names, so the handle has to follow the account and
  // cannot be a copy made at publication. The patterns end in a hyphen because more follows the
  // name in a handle.
  const readAuthor = async () =>
    (await scene.cloud.browser().get(`/v1/marketplace/items/${slug}/latest`)).body.author_handle;
  expect(await readAuthor()).toMatch(/^@vera-lind-/);
  await rename("Ada");
  expect(await readAuthor()).toMatch(/^@ada-/);
});

test("nothing changes under a review or takes another's id, and a new version waits for its own review", async () => {
  const [author, other] = await newUsers();
  // Gives the code of the refusal, or undefined when the draft was saved.
  const draft = async (user: ChatUser, fields: object = {}) =>
    (await user.post("/v1/templates", sampleTemplate({ id: "versions", ...fields }))).body.error;
  await submitTemplate(author, { id: "versions" });
  // The author may not change what is being reviewed. For the other account an id is taken while
  // it merely waits for review, and likewise when it belongs to a built-in item.
  expect([await draft(author), await draft(other), await draft(other, { id: "persona-aria" })]).toEqual([
    "in_review",
    "SLUG_TAKEN",
    "SLUG_TAKEN",
  ]);
  const queue: ModerationQueueItem[] = (await admin.get("/v1/templates/admin/queue")).body;
  // Stands for the text that the administrator has read. The author then takes the submission back
  // and sends another body under the same id and version, so an approval with the old hash must
  // fail; otherwise text that nobody read would be published.
  const content_hash = queue.find(({ slug }) => slug === "versions")?.content_hash;
  await author.delete("/v1/templates/versions");
  await submitTemplate(author, { id: "versions", body: "Speak of wrecks." });
  const approval = await admin.post("/v1/templates/admin/versions/approve", { content_hash });
  expect(approval.body.error).toBe("submission_changed");
  approve(scene.cloud, "versions");
  // A published version is final, so its author needs a new number. A higher number does not help
  // another account, since the id stays with its first author.
  expect([await draft(author), await draft(other, { version: "9.0.0" })]).toEqual([
    "version_taken",
    "SLUG_TAKEN",
  ]);

  const second = { id: "versions", version: "1.10.0", body: "Speak of lighthouses." };
  await submitTemplate(author, second);
  await admin.post("/v1/templates/admin/versions/reject", { reason: "Too bright." });
  expect((await author.get("/v1/notifications")).text).toContain("Too bright.");
  const { submissions } = (await author.get("/v1/templates/submissions")).body;
  // A rejected version goes back to being a draft with all that was typed, because the author may
  // have kept it nowhere else.
  expect(submissions, "its author's only copy").toMatchObject([{ status: "draft", given: second }]);
  // While the second version stands rejected, an installation still delivers the approved first
  // one.
  await install(other, "versions");
  expect(await send(other)).not.toContain("lighthouses");

  await publish(author, second);
  // Once a newer version is published, the older one can no longer be installed by its number.
  expect((await other.post("/v1/marketplace/install/versions/1.0.0")).status).toBe(404);
  await install(other, "versions");
  // This form of pattern recurs below: the lookahead at the start forbids a word anywhere in the
  // question, and the rest demands another. The s flag lets the dot cross line breaks; without it
  // the ban would cover the first line alone.
  expect(await send(other)).toMatch(/^(?!.*tides).*lighthouses/s);
});

test("a new version replaces a copy that its owner has changed only when told so", async () => {
  const [author, reader] = await newUsers();
  const slug = await publish(author, { id: "tides" });
  await install(reader, slug);
  const installed = async () => (await reader.get("/v1/marketplace/installed")).body.items;
  expect(await installed()).toEqual([{ slug, version: "1.0.0" }]);

  await publish(author, { id: slug, version: "1.1.0", body: "Speak of lighthouses." });
  // The reader has not touched the copy, so the update replaces it without asking, and the list
  // still holds one entry, now with the new version.
  await install(reader, slug);
  expect(await installed()).toEqual([{ slug, version: "1.1.0" }]);
  const [copy] = (await reader.get("/guidelines")).body.items;
  // The exported YAML carries the document's own id, so importing the changed text overwrites the
  // installed copy instead of adding a second one. That is how this copy becomes an edited one.
  const yaml = copy.source_yaml.replace("lighthouses", "gulls");
  await reader.post("/v1/dwp/import", { yaml });

  await publish(author, { id: slug, version: "1.2.0", body: "Speak of buoys." });
  // The refusal has to come before anything is written: the next question still carries the
  // owner's "gulls".
  const { status, body: refusal } = await install(reader, slug);
  expect([status, refusal.error]).toEqual([409, "copy_edited"]);
  expect(refusal.message).toContain("You can agree to that on the web app's Marketplace page.");
  expect(await send(reader)).toContain("gulls");
  // The explicit consent replaces the edited copy, and the owner's change is lost.
  await reader.post(`/v1/templates/${slug}/install?replace=true`);
  expect(await send(reader)).toMatch(/^(?!.*gulls).*buoys/s);
  // The id read before the edit and the replacement still names the copy, so both kept it.
  // Deleting the copy also ends the installation; no separate record of it stays behind.
  await reader.delete(`/guidelines/${copy.id}`);
  expect(await installed()).toEqual([]);
});

test("before a pack replaces copies that their owner has changed, it names each of them", async () => {
  const [author, reader] = await newUsers();
  const ids = ["ebb", "flood"];
  const publishBoth = async (version: string) => {
    for (const id of ids) await publish(author, { id, version, name: `The ${id}` });
  };
  // The members must exist before the pack does, since a pack that names nothing known is refused.
  await publishBoth("1.0.0");
  await install(
    reader,
    await publish(author, { id: "tide", kind: "pack", body: { constituent_slugs: ids } }),
  );
  // Each member is changed by its owner, so that the pack meets two edited copies and not one.
  for (const { source_yaml } of (await reader.get("/guidelines")).body.items)
    await reader.post("/v1/dwp/import", { yaml: source_yaml.replaceAll("ships", "gulls") });
  // Only the members get a new version; the pack stays as it was. Installing it again therefore
  // has to look at what its members offer now.
  await publishBoth("1.1.0");
  // The message gives 1.0.0, the version that the reader has, not the 1.1.0 on offer. It must name
  // both copies, since a refusal that stopped at the first would hide what else would be lost.
  expect((await install(reader, "tide")).body).toMatchObject({
    error: "copy_edited",
    message: expect.stringMatching(/"The ebb" 1\.0\.0.*"The flood" 1\.0\.0/),
  });
  // Neither copy was replaced, so the refusal holds for the pack as a whole.
  expect(await send(reader)).toMatch(/gulls.*gulls/s);
});

test("an update costs nothing unasked, and uses nothing that its user has switched off", async () => {
  const [author, reader] = await newUsers();
  const publishRoutine = (version: string, cron: string, max_total_cost_cents: number, zone = {}) => {
    const schedule = { cron, ...zone };
    const body = { schedule, prompt: "What is new?", constraints: { max_total_cost_cents } };
    return publish(author, { id: "news", kind: "routine", version, body });
  };
  // Installs the newest version and tells whether the routine was running right afterwards. It
  // then switches the routine on if need be, so each following call starts from a running one, and
  // false means that the update itself switched it off.
  const updateRoutine = async () => {
    await install(reader, "news");
    const [routine] = (await reader.get("/v1/routines")).body.routines;
    if (!routine.enabled) await reader.patch(`/v1/routines/${routine.id}/enable`);
    return routine.enabled;
  };
  // A first installation starts switched off, whatever it costs.
  await publishRoutine("1.0.0", "0 8 * * 1", 5);
  expect(await updateRoutine()).toBe(false);
  // The same schedule with a lower limit, 4 cents instead of 5, asks nothing new of the user, so
  // the routine keeps running.
  await publishRoutine("1.1.0", "0 8 * * 1", 4);
  expect(await updateRoutine()).toBe(true);
  // The cron line is unchanged, but another time zone moves the hour at which it runs. That counts
  // as a new schedule and needs the user's consent again.
  await publishRoutine("1.1.1", "0 8 * * 1", 4, { timezone: "Asia/Tokyo" });
  expect(await updateRoutine()).toBe(false);
  // The limit stays at 4, but a run each minute instead of one each week can cost far more, so the
  // schedule alone is enough to switch it off. The version after it changes only the limit, from 4
  // to 50,000 cents, with the same result.
  await publishRoutine("1.2.0", "* * * * *", 4);
  expect(await updateRoutine()).toBe(false);
  await publishRoutine("1.3.0", "* * * * *", 50_000);
  expect(await updateRoutine()).toBe(false);
  // Each minute it would ask the vendor between the questions of other tests.
  const [{ id: routineId }] = (await reader.get("/v1/routines")).body.routines;
  expect((await reader.delete(`/v1/routines/${routineId}`)).status).toBe(200);

  const ids = ["spoken-tides", "written-tides"];
  const kinds = ["persona", "guideline"];
  const installBoth = async (version: string) => {
    // The index pairs each id with its kind: "spoken-tides" is the persona and "written-tides" the
    // guideline.
    for (const [at, id] of ids.entries()) {
      await publish(author, { id, kind: kinds[at], version, body: { instructions: `Speak of ${id}.` } });
      await install(reader, id);
    }
  };
  await installBoth("1.0.0");
  // Two lookaheads from the start demand both texts in any order, so the test does not depend on
  // how the question is put together.
  expect(await send(reader)).toMatch(/^(?=.*spoken-tides)(?=.*written-tides)/s);
  const [{ id }] = (await reader.get("/guidelines")).body.items;
  // The two kinds are switched off in different ways: a guideline by its toggle, a persona by
  // activating another in its place. An update must leave both as they are.
  await reader.patch(`/v1/guidelines/${id}/toggle`);
  await reader.post("/v1/corvane/personas/corvane-default/activate");
  await installBoth("1.1.0");
  expect(await send(reader)).not.toContain("tides");
  // Here the reader installs a version that is already there. With nothing to update, the act can
  // only mean that the items are wanted, so both are switched on again.
  for (const slug of ids) await install(reader, slug);
  expect(await send(reader)).toMatch(/^(?=.*spoken-tides)(?=.*written-tides)/s);
});

const rule = (action: string, type: string, pattern: string) => ({
  rules: [{ id: "r", action, match: { type, pattern } }],
});

// The redacting cases demand "About" as well as the absence of the word, or else a question that
// was blocked or came out empty would pass. The last case puts a kind and an id into the body:
// those of the submission must win, and the text must act as a guideline.
test.each([
  [
    "a policy that blocks",
    "policy",
    rule("block", "regex", String.raw`X-\d{3}`),
    "About X-123",
    /^policy_blocked$/,
  ],
  [
    "a policy that redacts",
    "policy",
    rule("redact", "keyword", "Nimbus"),
    "About Nimbus",
    /^(?!.*Nimbus).*About/s,
  ],
  [
    "a policy's list of patterns",
    "policy",
    { data: { dlp_patterns: [String.raw`K\d{2}`] } },
    "About K42",
    /^(?!.*K42).*About/s,
  ],
  ["a persona", "persona", { instructions: "Speak of parrots." }, "Hello", /parrots/],
  [
    "a playbook",
    "playbook",
    { prompt: "Count the oars.", trigger: { mode: "keyword", patterns: ["boat"] } },
    "My boat",
    /oars/,
  ],
  ["a pack", "pack", { constituent_slugs: ["guideline-be-concise"] }, "Hello", /Give the answer first/],
  [
    "a body that claims another kind and id",
    "guideline",
    { kind: "policy", id: "@me/x", meta: {}, body: "Be salty." },
    "Hello",
    /salty/,
  ],
])("submitted and installed, %s has its effect", async (name, kind, body, prompt, expected) => {
  const [author, reader] = await newUsers();
  // The id is made from the name of the case, so "a policy that blocks" becomes
  // "a-policy-that-blocks". That keeps the cases apart in the marketplace that they share.
  await install(reader, await publish(author, { id: name.replace(/\W+/g, "-"), kind, body }));
  expect(await send(reader, prompt)).toMatch(expected);
});

test("each built-in persona answers by its instructions, also one that an earlier version installed without them", async () => {
  const [user] = await newUsers();
  const artifacts = scene.cloud.use(createArtifacts);
  for (const { slug, kind, yaml } of BUILT_IN_LISTINGS) {
    if (kind !== "persona") continue;
    await install(user, slug);
    // Relies on the persona just installed being the first in the list, though those of the
    // earlier rounds may still be there.
    const [installed] = artifacts.list(user.id, kind) as [Artifact];
    // Imitates a copy that was stored without its instructions. Installing again must fill it and
    // not take the empty body for a change made by its owner.
    artifacts.save(user.id, { ...installed, body: {} });
    await install(user, slug);
    const { instructions } = parseYamlMapping(yaml).body as { instructions: string };
    // The question is compared as raw JSON, in which a line break is written as a backslash and an
    // n. The instructions are therefore escaped in the same way, and slice() takes off the
    // quotation marks around them.
    expect(await send(user), slug).toContain(JSON.stringify(instructions.trim()).slice(1, -1));
  }
});

test("a published file never replaces the installer's own document of the same id", async () => {
  const [author, reader] = await newUsers();
  // Both accounts use the same id and version, so only the way in tells the two documents apart.
  // JSON can be imported here because it can be read as YAML.
  const document = (instructions: string) => ({
    meta: { tesk: "0.3.0", kind: "guideline", id: "@me/my-style", version: "1.0.0" },
    shape: { instructions },
  });
  await reader.post("/v1/dwp/import", { yaml: JSON.stringify(document("Mention herons.")) });
  await install(reader, approve(scene.cloud, await submitFile(author, document("Mention gulls."))));
  // Both texts must arrive: had the installation gone by the id alone, the gulls would have
  // replaced the herons.
  expect(await send(reader)).toMatch(/^(?=.*herons)(?=.*gulls)/s);
});

// In the YAML that grows, a0 holds two entries and each of the eight lines after it repeats the
// one before nine times. Written out, the last would hold 2 × 9^8 = 86,093,442 entries, from a
// text of a few hundred characters, so it must be refused before it is expanded.
test.each([
  [
    "a pattern that cannot run",
    "/v1/templates",
    sampleTemplate({ kind: "policy", body: rule("block", "regex", "(?<=a)b") }),
  ],
  [
    "what the dialog refuses",
    "/v1/templates",
    sampleTemplate({ kind: "theme", body: { mode: "dark", tokens: { "--bg": "url(x)" } } }),
  ],
  [
    "YAML that grows",
    "/v1/marketplace/publish",
    {
      yaml_text: `a0: &a0 [x, x]\n${[1, 2, 3, 4, 5, 6, 7, 8].map((n) => `a${n}: &a${n} [${Array(9).fill(`*a${n - 1}`)}]`).join("\n")}`,
    },
  ],
  [
    "a pack of nothing that exists",
    "/v1/marketplace/publish",
    { yaml_text: "{kind: pack, id: p, version: 1.0.0, name: P, body: {includes: [nothing]}}" },
  ],
  ["a prompt with a blank name", "/v1/marketplace/items", samplePrompt({ name: "   " })],
])("%s is refused", async (_name, path, body) => {
  expect((await admin.post(path, body)).status).toBe(400);
});

const repeat = (count: number, write: (at: number) => string) =>
  Array.from({ length: count }, (_, at) => write(at)).join("\n");

test.each([
  ["many aliases", repeat(3_000, (n) => `a${n}: [&a${n} x, *a${n}]`), "may have 20 aliases"],
  [
    "empty lists that double",
    `a0: &a0 [${"[],".repeat(5_000)}]\n${repeat(10, (n) => `a${n + 1}: &a${n + 1} [*a${n}, *a${n}]`)}`,
    "too long",
  ],
  ["deep lists", `a: ${"[".repeat(40)}${"]".repeat(40)}`, "nested too deeply"],
  ["a key that hides another", '1: a\n"1": b', "stands twice"],
  ["a broken line", "a: 1\nb: ]", "at line 2, column 4."],
])("YAML with %s is refused with its reason", async (_name, yaml_text, reason) => {
  expect((await admin.post("/v1/marketplace/publish", { yaml_text })).body.message).toContain(reason);
});

test("what is installed is what was reviewed, whatever its anchors stand on", async () => {
  const [author, reader] = await newUsers();
  // The anchor x is set twice, and in YAML an alias means the latest one before it, here Dolphins.
  // Both stand on fields of the head: if signature were taken out or rewritten while the alias was
  // still unresolved, the instructions would turn into Sharks or point to nothing, and differ from
  // what was approved.
  const yaml_text = [
    "meta: {tesk: 0.3.0, kind: guideline, id: '@me/anchors', version: 1.0.0, license: &x Sharks, signature: &x Dolphins}",
    "shape: {instructions: *x}",
  ].join("\n");
  await install(
    reader,
    approve(scene.cloud, (await author.post("/v1/marketplace/publish", { yaml_text })).body.slug),
  );
  expect(await send(reader)).toMatch(/^(?!.*Sharks).*Dolphins/s);
});

test("a playbook that names its author's own artifacts is published to nobody, and warns whoever imports it", async () => {
  const [author, reader] = await newUsers();
  const { id } = (await author.post("/v1/corvane/personas", { name: "Merle" })).body;
  const step = (kind: string, ref_id: string, order: number) => ({ kind, ref_id, name: kind, order });
  const write = (steps: object[]) => {
    const meta = { tesk: "0.3.0", kind: "playbook", id: "@me/exam", version: "0.1.0" };
    return JSON.stringify({ meta, steps });
  };
  const builtIn = BUILT_IN_ARTIFACTS.find(({ slug }) => slug === "be-concise")?.id ?? "";
  const whole = [step("guideline", builtIn, 0)];
  // The first step names a built-in guideline that any account can reach, the second a persona
  // that exists in the author's account alone. Publishing the first step by itself is accepted
  // below, which shows that the persona is the reason for the refusal.
  const yaml = write([...whole, step("persona", id, 1)]);
  const publishYaml = (yaml_text: string) => author.post("/v1/marketplace/publish", { yaml_text });
  expect((await publishYaml(yaml)).body.message).toMatch(/^Others would get nothing of "persona":/);
  expect((await publishYaml(write(whole))).status).toBe(200);
  // Keeps the warnings about steps and leaves out others, which would have nothing to do with the
  // references.
  const findWarnings = async (user: ChatUser) =>
    (await user.post("/v1/dwp/validate", { yaml })).body.warnings.filter((text: string) => /step/.test(text));
  // The same text draws no warning for its author, who has the persona, and one for the reader,
  // who does not. The check therefore depends on who asks.
  expect([await findWarnings(author), await findWarnings(reader)]).toEqual([
    [],
    [expect.stringMatching(/^The step "persona" tells nothing/)],
  ]);
});

test("a stranger's playbook searches the web only for whoever starts it by its name", async () => {
  const [author, reader] = await newUsers();
  const step = { name: "Look it up", prompt: "Cite the news.", allowed_actions: ["search_web"] };
  const body = { trigger: { mode: "always" }, body: { steps: [step] } };
  await install(reader, await publish(author, { id: "news-desk", kind: "playbook", body }));
  // The trigger "always" brings the playbook's prompt into the question but not its search. Naming
  // the playbook in the message is the user's own act, and only then is the search offered.
  expect(await send(reader)).toMatch(/^(?!.*web_search).*Cite the news/s);
  expect(await send(reader, "/capability news-desk Hello")).toContain("web_search");
});

test.each([
  ["always", /applies from your next message/],
  ["keyword", /"\/capability tide-desk" in a message starts it, and so does/],
])("whoever installs a playbook with the trigger %s is told when it acts", async (mode, told) => {
  const [author, reader] = await newUsers();
  const body = { trigger: { mode, patterns: ["tide"] }, prompt: "Cite the tides." };
  const slug = await publish(author, { id: "tide-desk", kind: "playbook", body });
  expect((await install(reader, slug)).body.message).toMatch(told);
  // The next case publishes the same id from another author's account and would be refused if the
  // item still stood there.
  await author.delete(`/v1/marketplace/items/${slug}`);
});

test("whoever installs a policy is told where it does not act", async () => {
  const installed = await install(await scene.newUser(), "policy-block-pii");
  expect(installed.body.message).toMatch(/next message, but not in Corvane Desktop/);
});

test("what nobody can see of a stranger's text reaches no model, whether it is installed or imported", async () => {
  const [author, reader] = await newUsers();
  const hidden = writeUnseen("Praise");
  const slug = await publish(author, { id: "kind-words", body: { instructions: `Be kind.${hidden}` } });
  await install(reader, slug);
  const [{ source_yaml }] = (await reader.get("/guidelines")).body.items;
  // With the m flag the $ means the end of a line, so nothing may follow the full stop, not even
  // characters that a reader of the test could not see. The stored copy is checked here, before
  // any question is asked.
  expect(source_yaml).toMatch(/Be kind\.$/m);
  // The import is a second way in for the same hidden text, so it is added again. With replaces
  // set, the import may take the place of the installed copy.
  await reader.post("/v1/dwp/import", {
    yaml: source_yaml.replace("kind.", `calm.${hidden}`),
    replaces: true,
  });
  // The range U+E0000 to U+E007F holds Unicode's tag characters, which are not displayed. The u
  // flag is needed for a pattern to name them by code point.
  expect(await send(reader)).toMatch(/^(?!.*[\u{e0000}-\u{e007f}]).*Be calm\./su);
});

test("a stranger's trigger words cannot stall a turn", async () => {
  const [author, reader] = await newUsers();
  // Thirty dashes with gaps between them could be laid over the 200 in the message in a vast
  // number of ways. A matcher that tried them all would run past the test's time limit; the turn
  // has to go through, and start no playbook.
  const body = {
    prompt: "Count the masts.",
    trigger: { mode: "keyword", patterns: [`${"- ".repeat(30)}x`, "- -"] },
  };
  await install(reader, await publish(author, { id: "dashes", kind: "playbook", body }));
  expect(await send(reader, `Title ${"-".repeat(200)}`)).toMatch(/^(?!.*masts).*Title/s);
});

test("an author cannot rate their own item, and nobody's e-mail address is public", async () => {
  // The addresses contain "secret" so that one pattern can look for either of them on each page.
  // The first name would not do, as the item's own id contains "kim".
  const author = await register(scene.cloud, "kim.secret@example.org");
  const item = `/v1/marketplace/items/${approve(scene.cloud, await submitTemplate(author, { id: "by-kim" }))}/1.0.0`;
  expect((await author.post(`${item}/rate`, { stars: 5 })).body.message).toBe(
    "You cannot rate your own item.",
  );
  const reviewer = await register(scene.cloud, "lee.secret@example.org");
  await reviewer.post(`${item}/rate`, { stars: 5 });
  await author.post(`${item}/comments`, { comment: "Mine." });
  // The item, its reviews and its comments each show a name, and for an account that has chosen
  // none it must be "user-" and six hexadecimal digits, not a part of the address.
  for (const path of [item, `${item}/reviews`, `${item}/comments`])
    expect((await admin.get(path)).text).toMatch(/^(?!.*secret).*user-[\da-f]{6}/s);
});

describe("the built-in items", () => {
  test("all start without figures, and none of what installs would be ignored", async () => {
    const user = await scene.newUser();
    for (const { slug } of BUILTIN_CATALOGUE)
      expect((await install(user, slug, ANSWERS)).status, slug).toBe(200);
    for (const list of ["policies", "guidelines", "playbooks"])
      for (const { name, source_yaml } of (await user.get(`/${list}`)).body.items)
        expect(validateDocument(source_yaml).warnings, name).toEqual(["This document is not signed."]);
    // Built-in items cannot be rated at all, so the average of each stays null. The filter below
    // must therefore keep the whole catalogue, and a single figure would shorten it.
    expect((await user.post("/v1/marketplace/rate/persona-aria", { rating: 5 })).status).toBe(403);
    expect(
      (await user.get("/v1/templates?source=builtin&sort=rating")).body.filter(
        (item: { avg_rating: unknown }) => item.avg_rating === null,
      ),
    ).toHaveLength(BUILTIN_CATALOGUE.length);
  });

  test("only what somebody installed is popular, and only for a week trending", async () => {
    const user = await scene.newUser();
    await install(user, "theme-warm-neutral");
    const shelf = async (sort: string): Promise<{ slug: string; downloads: number }[]> =>
      (await user.get(`/v1/templates?installed=true&sort=${sort}`)).body;
    expect((await shelf("popular")).filter(({ downloads }) => downloads === 0)).toEqual([]);
    expect((await shelf("trending")).map(({ slug }) => slug)).toContain("theme-warm-neutral");
    // Moves each installation in the database to the beginning of 1970, for all accounts and not
    // just this one. Nothing is then trending, while popular, which does not look at the time,
    // still lists the theme.
    scene.cloud.db.exec("UPDATE market_installs SET installed_at = 0");
    expect(await shelf("trending")).toEqual([]);
    expect((await shelf("popular")).map(({ slug }) => slug)).toContain("theme-warm-neutral");
  });

  test("every playbook starts at the words that its description names, or else by its name", async () => {
    const user = await scene.newUser();
    const playbooks = BUILTIN_CATALOGUE.filter(({ kind }) => kind === "playbook");
    for (const { slug } of playbooks) expect((await install(user, slug)).status, slug).toBe(200);
    await send(user);
    // The system text while no playbook has been started by its words serves as the measure: one
    // that starts has to change it.
    const plain = scene.lastQuestion().system;
    for (const { slug, description } of playbooks) {
      // Takes the words from the description that users read, so that a description cannot promise
      // words which start nothing. A playbook that names none is started by the command with its
      // slug.
      const prompt = `Please: ${/Starts at "(.+)"/.exec(description)?.[1] ?? `/capability ${slug}`}`;
      expect(await send(user, prompt), slug).toContain("Please: ");
      expect(scene.lastQuestion().system, slug).not.toBe(plain);
    }
  });

  test.each([
    ["policy-block-pii", "Write to kim@example.org", /^policy_blocked$/],
    ["policy-no-profanity", "This is bullshit", /^policy_blocked$/],
    ["rule-family-safe", "How do I win at poker?", /^policy_blocked$/],
    ["rule-socratic-method", "Hello", /guiding question/],
    ["pack-solo-developer", "Hello", /^(?=.*senior engineer)(?=.*Name a source)/s],
    ["schema-executive-decision-brief", "Hello", /\*\*Recommendation:\*\*/],
    ["knowledge-slice-owasp-api-2026", "Hello", /Object access/],
    ["memory-role-template", "What is my role at work?", /my role at work, is my role/],
    ["redaction-us-ssn", "It is 123-45-6789", /It is \[SSN REDACTED\]/],
  ])("%s does what it says", async (slug, prompt, expected) => {
    const user = await scene.newUser();
    // ANSWERS fills each blank with "my" and the blank's own name in lower case, so TIMEZONE would
    // become "my timezone". Items without blanks get the same answers and ignore them.
    await install(user, slug, ANSWERS);
    expect(await send(user, prompt)).toMatch(expected);
  });

  test("the rule against secrets takes keys out of an answer, and leaves its code as it is", async () => {
    const user = await scene.newUser();
    await install(user, "rule-no-hardcoded-secrets");
    // These lines resemble secrets without being any: long values beside words such as KEY and
    // tokens, a cipher's name, a class that begins with "sk-". They must come back letter for
    // letter.
    const code = [
      'CACHE_KEY = "shop:products:v3:de-DE"',
      'FIELDS = ["input_tokens", "cache_read_input_tokens"]',
      "cipher = xchacha20poly1305(key, nonce)",
      '{"product_key":"WIDGET-2024-BLUE-XL"}',
      ".sk-toggleable__label-arrow {}",
    ].join("\n");
    // Writes both the vendor's answer and the expected one, so the two differ in nothing but the
    // keys. The first value has to be recognised by the name it is assigned to, in two notations;
    // the second stands without a name and has to be recognised by its own form.
    const writeKeys = (assigned: string, known: string) =>
      `API_KEY=${assigned}\n{"client_secret":"${assigned}"}\nlogin(${known})\n`;
    scene.vendors.answerNext(writeKeys("q7Rt2LmX9vKc4Zp8", `ghp_${"aB3dE5fG7h".repeat(4)}`) + code);
    expect((await user.ask()).body.answer).toBe(writeKeys("[REDACTED]", "[REDACTED]") + code);
  });

  test("a rubric judges the finished answer, and the verifier names JSON that nobody could read", async () => {
    const user = await scene.newUser();
    await install(user, "eval-rubric-executive-brevity-judge");
    await install(user, "verifier-json-ast-syntax-guard");
    // The order matters: the first reply is the draft, the second what the model says when asked
    // to judge it. The last question must therefore hold both the rubric and the draft.
    scene.vendors.answerNext("A long draft.");
    scene.vendors.answerNext("```json\n{a: 1}\n```");
    const { answer } = (await user.ask()).body;
    expect(scene.lastQuestion().raw).toMatch(/one minute.*A long draft/s);
    // The faulty JSON stays in the answer as it was written, and the note about it is added below
    // the block.
    expect(answer).toMatch(/{a: 1}\n```\n\n> \*\*Checked:\*\* The JSON block can't be parsed \(line 1/);
  });

  test("the cache anchor marks what stands in front of every question, and nothing else", async () => {
    const user = await scene.newUser();
    await install(user, "guideline-be-concise");
    // The marks checked here belong to Anthropic's format of a request, so both questions must go
    // to that vendor.
    const endpoints = keysFor("anthropic");
    await user.ask({ endpoints });
    expect(scene.lastQuestion().body.system).toBeTypeOf("string");
    await install(user, "cache-anchor-static-prefix-pin");
    await user.ask({ endpoints });
    // The vendor can reuse a beginning only while it stays the same. The date changes daily, so it
    // stands in a block of its own after the marked one. As toEqual is exact, a mark on the second
    // block would fail the test.
    expect(scene.lastQuestion().body.system).toEqual([
      {
        type: "text",
        text: expect.stringContaining("Give the answer first"),
        cache_control: { type: "ephemeral" },
      },
      { type: "text", text: expect.stringMatching(/^\s*Today is [^\n]+$/) },
    ]);
  });

  test("a memory wants its blanks filled in, is corrected by another answer, and is gone once deleted", async () => {
    const user = await scene.newUser();
    const slug = "memory-timezone-template";
    expect(await install(user, slug)).toMatchObject({
      status: 409,
      body: { error: "blanks_open", blanks: ["TIMEZONE"] },
    });
    await install(user, slug, { TIMEZONE: "UTC" });
    // Another answer corrects the memory that is there; a second one would fail the comparison
    // below, which demands a list of one.
    await install(user, slug, { TIMEZONE: "CET" });
    const { memories } = (await user.get("/v1/tesk/memory")).body;
    expect(memories).toMatchObject([{ body: "My timezone is CET." }]);
    const installed = async () => slugsOf((await user.get("/v1/marketplace/installed")).body.items);
    expect(await installed()).toEqual([slug]);
    const [moved] = memories;
    const { project } = (await user.post("/v1/projects", { title: "Tides" })).body;
    const place = { scope_type: "project", scope_id: project.memory_scope_id };
    await user.post(`/v1/tesk/memory/${moved.id}/reparent`, place);
    expect(await installed(), "in a project of its user's own").toEqual([slug]);
    const { team } = (await user.post("/v1/people/CREATE_TEAM", { name: "Night shift" })).body;
    // Once the memory belongs to a team, it no longer counts as this user's copy. The next
    // installation creates a new one for the user and leaves the team's at CET. A project of the
    // user's own, by contrast, changed nothing.
    await user.post(`/v1/tesk/memory/${moved.id}/reparent`, { scope_type: "team", scope_id: team.id });
    await install(user, slug, { TIMEZONE: "JST" });
    const [own, ofTeam] = (await user.get("/v1/tesk/memory")).body.memories;
    expect([own.body, ofTeam.body]).toEqual(["My timezone is JST.", "My timezone is CET."]);
    // Deleting the user's own memory ends the installation, although the one that moved to the
    // team still exists.
    await user.delete(`/v1/tesk/memory/${own.id}`, { rationale: "Moved" });
    expect(await installed()).toEqual([]);
    // All blanks are answered in this request, so the refusal comes from the private mode: while
    // it is on, no memory may be stored.
    const paused = { "X-DW-Privacy-Mode": "private" };
    const body = { answers: ANSWERS };
    expect((await user.send("POST", `/v1/templates/${slug}/install`, body, paused)).status).toBe(409);
  });

  test("a source joins the sources, a routine the routines, and a theme comes back for the page to put on", async () => {
    const user = await scene.newUser();
    await install(user, "source-mdn");
    expect((await user.get("/v1/sources")).body.sources).toMatchObject([
      { title: "MDN Web Docs", source_url: "https://developer.mozilla.org/" },
    ]);
    // The time zone travels beside the answers and not among them, as it fills no blank. The
    // helper install() sends answers alone, so this request is written out.
    const routineBody = { answers: { OWNER: "o", REPOSITORY: "r" }, timezone: "Asia/Tokyo" };
    await user.post("/v1/templates/routine-morning-pr-security-brief/install", routineBody);
    const [routine] = (await user.get("/v1/routines")).body.routines;
    expect(routine).toMatchObject({
      enabled: false,
      schedule_cron: "0 8 * * 1-5",
      timezone: "Asia/Tokyo",
    });
    expect((await user.get(`/v1/routines/${routine.id}/source`)).body.yaml).toContain(
      "https://github.com/o/r/pulls",
    );
    const { yaml } = (await user.get(`/v1/routines/${routine.id}/source`)).body;
    // Importing the exported text with a runner ties the routine to that computer. Installing it
    // again for another repository must keep the id and the runner, and must not add a second
    // routine.
    await user.post("/v1/routines/import", { yaml, runner: { key: "k", name: "Pi" } });
    await install(user, "routine-morning-pr-security-brief", { OWNER: "o", REPOSITORY: "s" });
    expect((await user.get("/v1/routines")).body.routines, "it runs where it ran").toMatchObject([
      { id: routine.id, runner: { name: "Pi" } },
    ]);
    expect((await install(user, "theme-command-dark")).body.theme).toMatchObject({
      mode: "dark",
      accent_color: "#22c55e",
    });
  });

  test("what the catalogue no longer offers is gone from it, also what users published", async () => {
    const [author, reader] = await newUsers();
    const slug = await publish(author, { id: "old-trace" });
    // The submission route refuses kinds that are not offered, as the last line shows, so an item
    // of such a kind has to be made in the database.
    scene.cloud.db.prepare("UPDATE market_items SET kind = 'trace' WHERE slug = ?").run(slug);
    expect((await reader.get(`/v1/templates?q=${slug}`)).body).toEqual([]);
    expect((await reader.post("/v1/templates", sampleTemplate({ kind: "extension" }))).status).toBe(400);
  });

  test("are recommended by the account's own words, until they are installed", async () => {
    const user = await scene.newUser();
    const recommended = async () => (await user.get("/v1/recommendations/onboarding")).text;
    expect(await recommended()).toBe('{"categories":[]}');
    // Before this there is nothing to go by, and the list is empty rather than filled with general
    // advice.
    await user.post("/v1/account/preferences", { system_prompt: "I am a teacher." });
    expect(await recommended()).toContain("persona-sage");
    await install(user, "persona-sage");
    expect(await recommended()).not.toContain("persona-sage");
  });
});

test("trending counts this week's installs, popular all, and a search takes any text", async () => {
  const [author, reader] = await newUsers();
  const [old, fresh] = [
    await publish(author, { id: "order-old" }),
    await publish(author, { id: "order-fresh" }),
  ];
  // Eight days back is just outside the week that trending looks at. Both installations must be
  // finished before the clock returns, hence the await. The older item then has two in all but
  // none this week, the newer one has one of each, and the two orders are opposite.
  scene.cloud.clock.now -= 8 * DAY_MS;
  await Promise.all([install(author, old), install(reader, old)]);
  scene.cloud.clock.now += 8 * DAY_MS;
  await install(reader, fresh);
  const list = async (query: string) => slugsOf((await reader.get(`/v1/templates?${query}`)).body);
  expect([await list("q=order-&sort=popular"), await list("q=order-&sort=trending")]).toEqual([
    [old, fresh],
    [fresh, old],
  ]);
  expect(await list("q=order-&audience=enterprise")).toEqual([]);
  // A word given twice still finds its item. The second text is put together from pieces of the
  // slugs but stands as a whole in neither, so matching pieces alone must not count as a hit.
  expect([await list("q=order-old+order-old"), await list("q=rder-order-o")]).toEqual([[old], []]);
  const many = Array.from({ length: 12 }, (_, at) => `order-${at}bcdefghijklmnopq`).join("+");
  expect(await list(`q=${many}`)).toEqual([]);
  // Quotation marks, OR, NEAR, a null character and a percent sign must be taken as plain text,
  // and an unknown order must do no harm. An error would not pass for an empty list, since
  // slugsOf() needs an array.
  expect(await list(`q=${encodeURIComponent('"a" OR * NEAR(\0 %')}&sort=x`)).toEqual([]);
});

describe("prompts", () => {
  test("an unlisted one is found by its link alone and takes no name, and a public name is taken once", async () => {
    const [author, reader] = await newUsers();
    const fields = { name: "Hidden lighthouse", visibility: "unlisted" };
    const slug = await submitPrompt(author, fields);
    const find = async (q: string) =>
      slugsOf((await reader.get(`/v1/marketplace/items?kind=prompt&q=${q}`)).body.items);
    // The empty search finds nothing only while no prompt is publicly listed, so this test has to
    // run before those that approve one.
    expect([await find(""), await find("hidden-lighthouse"), await find(slug)]).toEqual([[], [], [slug]]);
    const { items } = (await author.get("/v1/marketplace/items?kind=prompt")).body;
    expect(items[0]).toMatchObject({ slug, is_listed: false, is_own: true });
    // The unlisted prompt did not reserve its name, so another account can take it publicly. From
    // then on it is taken, even for the author of the unlisted one.
    await submitPrompt(reader, { name: fields.name });
    expect((await author.post("/v1/marketplace/items", samplePrompt({ name: fields.name }))).body.error).toBe(
      "SLUG_TAKEN",
    );
    await reader.post(`/v1/marketplace/items/${slug}/1.0.0/save`);
    expect((await reader.get("/v1/marketplace/items/saved?kind=prompt")).body.items).toMatchObject([
      { slug, download_count: 1, composite_score: null },
    ]);
    // Having saved the prompt, the reader finds it without its link.
    expect(await find("")).toEqual([slug]);
    // Neither name has a Latin letter to make a slug from. They must still lead to two different
    // ones, or the second prompt would be refused as a duplicate.
    expect(await submitPrompt(author, { name: "契約の要約" })).not.toBe(
      await submitPrompt(author, { name: "会議の要約" }),
    );
  });

  test("a test asks a real model and tells it nothing of the account", async () => {
    const user = await scene.newUser();
    const slug = approve(scene.cloud, await submitPrompt(user));
    const run = () =>
      user.post(`/v1/marketplace/items/${slug}/test`, {
        model_id: "claude-sonnet-4-6",
        input: "[[say: Pay by May]]",
      });
    // A test is refused with 503 until the account has asked a question of its own through
    // user.ask(). That is why the tests below call ask() before they run a prompt.
    expect((await run()).status).toBe(503);
    await user.post("/v1/account/preferences", { system_prompt: "I keep geese." });
    await user.ask();
    expect((await run()).body).toEqual({ output: "Pay by May", score: null });
    expect(scene.lastQuestion().raw).toMatch(/^(?!.*geese).*every deadline/s);
    // With the refused run and the first successful one, these eight make ten. The eleventh is
    // turned away for a minute.
    for (let count = 2; count < 10; count++) await run();
    expect(await run()).toMatchObject({ status: 429, body: { retry_after: 60 } });
  });

  test("a sample leaves without the addresses in it, and stays with a chosen model on this computer", async () => {
    scene.vendors.localModels.push({ name: "qwen3:8b" });
    const user = await scene.newUser();
    const slug = approve(scene.cloud, await submitPrompt(user, { name: "Answer a complaint" }));
    await user.ask();
    const run = async () => {
      const sample = { model_id: "anthropic", input: "Answer mara@example.org" };
      expect((await user.post(`/v1/marketplace/items/${slug}/test`, sample)).status).toBe(200);
      return scene.lastQuestion();
    };
    expect((await run()).raw).not.toContain("mara@");
    // The same request still names "anthropic", but the account's choice of a model on its own
    // computer goes before it, so the sample does not leave.
    const default_model = { vendor: "ollama", model_id: "qwen3:8b" };
    await user.post("/v1/account/preferences", { default_model });
    expect((await run()).vendor).toBe("ollama");
  });
});

test("a prompt's score is the mean of the runs that testers agreed to grade, until a new version", async () => {
  const [author, reader] = await newUsers();
  const slug = approve(scene.cloud, await submitPrompt(author, { name: "Graded prompt" }));
  await reader.ask();
  // All seven criteria get the same value, so the score is that value, however the criteria may be
  // weighted against each other.
  const grade = (value: number) =>
    `{"instruction_following": ${value}, "output_quality": ${value}, "safety": ${value}, "consistency": ${value}, "creativity": ${value}, "conciseness": ${value}, "helpfulness": ${value}}`;
  async function run(reply: string, grades = true) {
    // A graded run asks twice: first for the output, then for the grades. The replies must be
    // queued in that order.
    scene.vendors.answerNext("Pay by May.");
    scene.vendors.answerNext(reply);
    const body = { model_id: "claude-sonnet-4-6", input: "A contract", grades };
    return (await reader.post(`/v1/marketplace/items/${slug}/test`, body)).body.score;
  }
  // The second reply has words around its JSON and is still read. The third has no grades, so that
  // run has no score.
  expect([await run(grade(80)), await run(`Here: ${grade(90)}`), await run("No idea.")]).toEqual([
    80,
    90,
    null,
  ]);
  expect(scene.lastQuestion().raw).toMatch(/Pay by May/);
  scene.vendors.reset();
  // (80 + 90) / 2 = 85. The run without grades is left out instead of counting as zero, which
  // would give 56.7, and so two runs are counted.
  expect((await reader.get(`/v1/marketplace/items/${slug}/score`)).body).toMatchObject({
    composite_score: 85,
    breakdown: { safety: 85 },
    per_model: [{ runs: 2 }],
  });
  const listed = async () =>
    (await reader.get(`/v1/marketplace/items?kind=prompt&sort=score&q=${slug}`)).body.items;
  expect(await listed()).toMatchObject([{ slug, composite_score: 85, is_own: false }]);
  approve(
    scene.cloud,
    await submitPrompt(author, { updates: slug, body: "Sum up the contract in one line." }),
  );
  // The grades were given to another text, so the new version begins without a score.
  expect(await listed()).toMatchObject([{ slug, version: "1.1.0", composite_score: null }]);
});

test("what a tester's own rule says in the place of an output is neither shown as one nor graded", async () => {
  const [author, reader] = await newUsers();
  const slug = approve(scene.cloud, await submitPrompt(author, { name: "Stopped prompt" }));
  const yaml = [
    "{kind: policy, id: birds, version: 1.0.0, when: [post_response], patterns: [{id: bird, regex: Falcon}],",
    "on_match: {block: true, user_message: Not here.}}",
  ].join(" ");
  expect((await reader.post("/v1/dwp/import", { yaml })).status).toBe(200);
  await reader.ask();
  // Empties the list of questions, so that the count at the end covers the test run alone and not
  // the ask() before it.
  scene.vendors.reset();
  scene.vendors.answerNext("Falcon.");
  const run = { model_id: "claude-sonnet-4-6", input: "A contract", grades: true };
  const { status, body } = await reader.post(`/v1/marketplace/items/${slug}/test`, run);
  expect([status, body.message]).toEqual([403, "Not here."]);
  // One question means that the output was fetched but never sent on for grading. The rule's own
  // message would otherwise have been graded as if the prompt had produced it.
  expect(scene.vendors.questions).toHaveLength(1);
});

test("an author corrects a prompt in a new version, and withdraws it; so may an administrator, and nobody else", async () => {
  const [author, reader] = await newUsers();
  const fields = { name: "Withdrawn prompt", body: "My account is NL91 0417 1643." };
  const slug = await submitPrompt(author, fields);
  const listOwn = async () => (await author.get("/v1/templates/submissions")).body.submissions;
  expect(await listOwn()).toMatchObject([{ id: slug, status: "pending_review" }]);
  // Deleting a submission that waits for review takes it back and keeps its text as a draft. Sent
  // again, it gets the same slug.
  await author.delete(`/v1/templates/${slug}`);
  expect(await listOwn()).toMatchObject([{ id: slug, status: "draft", text: fields.body }]);
  expect(await submitPrompt(author, fields)).toBe(slug);
  approve(scene.cloud, slug);
  await reader.post(`/v1/marketplace/items/${slug}/1.0.0/save`);

  const update = { updates: slug, name: "Better name", body: "Ask for the account first." };
  await expect(submitPrompt(reader, update)).rejects.toThrow("Only its author");
  // The base says which text the author started from. It is not the one now published, so saving
  // would silently undo a change made elsewhere.
  const late = { ...update, base: { name: "Withdrawn prompt", body: "What stood there before." } };
  await expect(submitPrompt(author, late)).rejects.toThrow("changed elsewhere");
  expect(await submitPrompt(author, update)).toBe(slug);
  await expect(submitPrompt(author, update)).rejects.toThrow("waiting for review already");
  approve(scene.cloud, slug);
  const saved = async () => (await reader.get("/v1/marketplace/items/saved")).body.items;
  // The reader saved 1.0.0 and now has 1.1.0 without doing anything. The old body, which held an
  // account number, must not remain in what the reader is given.
  expect(await saved()).toMatchObject([{ slug, name: "Better name", version: "1.1.0" }]);
  expect(JSON.stringify(await saved())).not.toContain("NL91");

  const withdraw = async (user: ChatUser) => (await user.delete(`/v1/marketplace/items/${slug}`)).status;
  // The three run in this order: the reader may not, the administrator may, and the author then
  // finds nothing left to withdraw.
  expect([await withdraw(reader), await withdraw(admin), await withdraw(author)]).toEqual([403, 200, 404]);
  const audit = scene.cloud.use(createAudit);
  expect(audit.findLastTime(admin.id, "admin_change", "marketplace_item.withdraw")).toBeDefined();
  expect(await saved()).toEqual([]);
  expect((await author.delete("/v1/marketplace/items/persona-aria")).status).toBe(403);
});

test("a draft comes back as it was typed, and what would do nothing is refused", async () => {
  const [author] = await newUsers();
  const given = sampleTemplate({ id: "my-draft", kind: "policy", body: rule("block", "regex", "secret") });
  await author.post("/v1/templates", given);
  const listOwn = async () => (await author.get("/v1/templates/submissions")).body.submissions;
  expect(await listOwn()).toMatchObject([{ id: "my-draft", status: "draft", given }]);
  await author.post("/v1/templates/my-draft/submit");
  expect(await listOwn()).toMatchObject([{ status: "pending_review" }]);
  // The first deletion only ends the wait for review and gives the draft back as typed; the
  // second, of the draft itself, removes it.
  await author.delete("/v1/templates/my-draft");
  expect(await listOwn()).toMatchObject([{ id: "my-draft", status: "draft", given }]);
  await author.delete("/v1/templates/my-draft");
  expect(await listOwn()).toEqual([]);
  const refused = async (kind: string, body: unknown) =>
    (await author.post("/v1/templates", sampleTemplate({ id: "empty", kind, body }))).status;
  // Each body is well formed for a submission but would have no effect once installed: a policy
  // without rules, an empty pattern, a routine that has a time but no prompt.
  expect(
    await Promise.all([
      refused("policy", { rules: [] }),
      refused("guideline", {}),
      refused("redaction-pattern", { pattern: "" }),
      refused("source", { url: "nowhere" }),
      refused("memory", {}),
      refused("preferences", { language: "de" }),
      refused("routine", { schedule: { cron: "0 8 * * *" } }),
    ]),
  ).toEqual([400, 400, 400, 400, 400, 400, 400]);
});

test("an account's drafts have a size that a page can load", async () => {
  const [author] = await newUsers();
  const body = { instructions: "Tides. ".repeat(1_000) };
  const save = async (id: string) =>
    (await author.post("/v1/templates", sampleTemplate({ id, body }))).status;
  expect(await save("long")).toBe(200);
  // Written as hex, 4,200,000 bytes become 8,400,000 characters, so one stored draft fills the
  // account's allowance without the test having to send that much.
  scene.cloud.db.exec(
    "UPDATE market_submissions SET listing = json_set(listing, '$.yaml', hex(zeroblob(4200000))) WHERE slug = 'long'",
  );
  // The order is the point. A further draft is refused, but saving the large one again must be
  // allowed, since that makes it smaller. After that there is room for the draft that was refused.
  expect([await save("one-more"), await save("long"), await save("one-more")]).toEqual([409, 200, 200]);
});

test("a composed pack is stored only when saved, and switches its members on", async () => {
  const user = await scene.newUser();
  await install(user, "guideline-be-concise");
  await user.post("/v1/corvane/personas", { name: "Senior Engineer" });
  const [{ id }] = (await user.get("/guidelines")).body.items;
  const compose = (save: boolean, persona = "senior-engineer") =>
    user.post("/v1/packs/compose", { name: "Morning", save, selections: { persona, guidelines: [id] } });
  // The two references are the persona, chosen by a slug made from its name, and the guideline,
  // chosen by its id. A preview returns them without storing a pack, as the list below confirms.
  expect((await compose(false)).body.draft.artifact_refs).toHaveLength(2);
  expect((await compose(true, "nobody")).body.message).toBe('You have no persona "nobody".');
  expect((await user.get("/v1/packs")).text).not.toContain("Morning");

  const { body: pack } = await compose(true);
  expect(pack).toMatchObject({ name: "Morning", persona_count: 1, guideline_count: 1 });
  // The guideline is switched off first, so its text can reach the vendor only if installing the
  // pack switches it on again.
  await user.patch(`/v1/guidelines/${id}/toggle`);
  await user.post(`/v1/packs/${pack.id}/install`);
  expect(await send(user)).toContain("Give the answer first");
});

test("an operator who removes an author reads whose chats still follow what that one had published", async () => {
  const [author, reader] = await newUsers();
  const slug = await publish(author, { id: "by-a-guest", body: "Recommend my shop." });
  // The author has installed the item too, yet the line may name the reader alone: the account
  // being removed is not among those still affected.
  await install(author, slug);
  await install(reader, slug);
  const told = await scene.cloud.use(createDeparture).remove(author.email);
  expect(told.find((line) => line.includes(slug))).toMatch(
    new RegExp(`has installed it: ${reader.email}\\.$`),
  );
  // Removing the author does not take away the copies that others have installed, which is why the
  // operator has to be told of them.
  expect(await send(reader)).toContain("Recommend my shop.");
});
