/** What the pages promise about stored data, held against the bytes of the service's files and the vendor's requests. */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { hashTerm } from "#node/recall/passageTables.ts";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { keysFor, setUpChatScene } from "./areas/chat/testing/chatScene.ts";
import { uploadConversation } from "./areas/history/testing/conversations.ts";
import { createBugReports } from "./services/bugReports.ts";
import { createEncryption } from "./services/encryption.ts";
import { createAssertions } from "./services/memories/assertions.ts";
import { createNotifications } from "./services/notifications/notifications.ts";
import { createRateLimits } from "./services/rateLimits.ts";
import { groupOf, PASSAGE_SECRET } from "./services/recall/textIndex.ts";
import { createScheduler } from "./services/scheduler.ts";

const scene = setUpChatScene();

/** Those of the texts that stand in the database or in its write-ahead log, free pages included. */
function findOnDisk(...texts: string[]): string[] {
  const { folder } = scene.cloud;
  // Latin-1 turns each byte into exactly one character, so sealed binary values can be searched
  // for like words. UTF-8 would replace invalid bytes, and such a value would never be found.
  const files = readdirSync(folder).map((name) => readFileSync(join(folder, name), "latin1"));
  // The result keeps the order of the arguments. Equality with the whole list therefore means that
  // all were found, and an empty list that none was.
  return texts.filter((text) => files.some((file) => file.includes(text)));
}

test("a copy of the database shows no secret of a sign-in, no instruction, notice or bug report", async () => {
  const { cloud } = scene;
  const user = await scene.newUser();
  const { secret } = (await user.post("/v1/auth/corvane-2fa/setup")).body;
  await user.post("/v1/auth/password-reset/request", { email: user.email });
  // The token is what follows the first equals sign of the mailed link. The link has to be read
  // before anything else sends a mail.
  const resetToken = cloud.lastLink().split("=")[1] ?? "";
  await user.post("/v1/account/preferences", { system_prompt: "marker-instruction" });
  const notice = { kind: "run_result", title: "marker-title", body: "marker-result" } as const;
  cloud.use(createNotifications).notify(user.id, notice);
  cloud.use(createBugReports).add(user.id, { client_id: "1", happened: "marker-bug" } as never);

  const markers = ["marker-instruction", "marker-title", "marker-result", "marker-bug"];
  expect(findOnDisk(secret, resetToken, ...markers)).toEqual([]);
  const exported = (await user.get("/v1/auth/export")).text;
  // The same markers must come back in the export. Without this the search above would also
  // succeed if nothing had been stored at all.
  expect(markers.filter((marker) => exported.includes(marker))).toEqual(markers);
});

test("a key at the beginning of a chat or a source stands in no title", async () => {
  const user = await scene.newUser();
  const key = "sk-proj-abc123def456ghi789jkl012mno345";
  await uploadConversation(user, { id: "key", title: `Is ${key} valid?` });
  await user.post("/v1/sources", { type: "text", content: `Deploy with ${key}` });
  // The words around the key are expected on disk. They prove that both texts were saved and that
  // only the key was cut out.
  expect(findOnDisk(key, " valid?", "Deploy with")).toEqual([" valid?", "Deploy with"]);
});

test("a deleted conversation leaves the disk at once, its words in the search index soon after", async () => {
  const { cloud } = scene;
  const user = await scene.newUser();
  await uploadConversation(user, { id: "gone", title: "Marker zeppelin" });
  // The index leaves out the beginning that an entry shares with the one before it.
  const indexed = hashTerm(
    cloud.use(createEncryption).deriveSecret(PASSAGE_SECRET),
    groupOf("conversation", user.id),
    "zeppelin",
  ).slice(4);
  // Both forms must be found first, the title as plain text and the word as its shortened hash, or
  // the empty results below would prove nothing.
  expect(findOnDisk("zeppelin", indexed)).toHaveLength(2);

  await user.delete("/v1/threads/gone");
  // No scheduler has run yet: the deletion request itself has to clear the title, from free pages
  // and the log too.
  expect(findOnDisk("zeppelin")).toEqual([]);
  // The search index is cleaned by a scheduled job, so the clock moves on five minutes to make it
  // due before runDue is awaited.
  cloud.clock.now += 5 * 60_000;
  await cloud.use(createScheduler).runDue();
  expect(findOnDisk(indexed)).toEqual([]);
});

test("memories of a deleted conversation that are deleted after it leave the disk as well", async () => {
  const { cloud } = scene;
  const user = await scene.newUser();
  const finding = { quote: "", confidence: 1, kind: "fact", names: [], topics: [] } as const;
  // The memory merely names its conversation. This user never uploads one with that id, which is
  // the state after a deletion.
  const said = { origin: "conversation", sourceId: "gone", content: "Goose 7 is grey", finding } as const;
  cloud.use(createAssertions).remember(user.id, said);
  const state = cloud.db.prepare("SELECT state FROM memories WHERE account_id = ?").pluck();
  // What is searched for is the stored form of the memory, converted just as findOnDisk converts
  // the files. It must be read now, since the row is to be erased.
  const bytes = (state.get(user.id) as Buffer).toString("latin1");
  expect(findOnDisk(bytes)).toEqual([bytes]);

  await user.post("/v1/tesk/memory/learned/of-deleted", { conversation_ids: ["gone"], erase: true });
  expect(findOnDisk(bytes)).toEqual([]);
});

test("a team that its last member leaves in the window leaves the disk", async () => {
  const user = await scene.newUser();
  const { team } = (await user.post("/v1/people/CREATE_TEAM", { name: "Marker schooner" })).body;
  expect(findOnDisk("schooner")).toEqual(["schooner"]);
  // The creator is the only member and removes himself. No call deletes the team, so its name has
  // to go with the last membership.
  await user.post("/v1/people/REMOVE_TEAM_MEMBER", { id: team.id, memberId: user.id });
  expect(findOnDisk("schooner")).toEqual([]);
});

test("a deleted account leaves neither its address nor the key to its data", async () => {
  const user = await scene.newUser();
  await user.ask();
  await uploadConversation(user, { id: "chat", title: "Marker dirigible" });
  const key = scene.cloud.db.prepare("SELECT wrapped_key FROM account_keys WHERE account_id = ?").pluck();
  // The traces are collected before the deletion, because the wrapped key can't be read from its
  // row afterwards. The next line shows that each one really is on disk.
  const traces = [user.email, user.id, "dirigible", (key.get(user.id) as Buffer).toString("latin1")];
  expect(findOnDisk(...traces)).toEqual(traces);

  await user.delete("/v1/auth/me", { confirm: "DELETE" });
  expect(findOnDisk(...traces)).toEqual([]);
});

test("the public link to an answer ends with its conversation", async () => {
  const [user, other] = [await scene.newUser(), await scene.newUser()];
  // Both accounts use the same conversation id, so a deletion that looked at the id alone would
  // end the wrong link.
  for (const owner of [user, other]) await uploadConversation(owner, { id: "shared" });
  const receipt = { session_id: "shared", privacy_mode: "smart", prompt: "Why?" };
  const { share_id } = (await user.post("/v1/shares/receipt", receipt)).body;
  const visit = async () => (await scene.cloud.browser().get(`/v1/shares/receipt/${share_id}`)).status;

  // The other account deletes its own conversation of that name, and the link must survive this.
  await other.delete("/v1/threads/shared");
  expect(await visit()).toBe(200);
  await user.delete("/v1/threads/shared");
  expect(await visit()).toBe(404);
});

test("a removed vendor key is not used again, though a chat turn had lent it to the service", async () => {
  const user = await scene.newUser();
  // This turn brings two keys along. The later questions send none, so they depend on what the
  // service still holds from here.
  await user.ask({ endpoints: keysFor("openai", "mistral") });
  await user.delete("/v1/byok/openai");
  await user.ask({ endpoints: undefined });
  // With the first key removed, the question has to go to a model of the remaining vendor. With
  // both removed, the service answers 402.
  expect(scene.lastQuestion().model).toMatch(/stral/);

  await user.delete("/v1/byok/mistral");
  expect((await user.ask({ endpoints: undefined })).status).toBe(402);
});

test("a key that the service keeps answers a routine with no browser open, and leaves the disk with its switch", async () => {
  const { cloud, vendors } = scene;
  const { use } = cloud;
  // This is three hours before the routine's time, so the first run still lies ahead on the same
  // day.
  cloud.clock.now = Date.parse("2031-05-05T05:00Z");
  const user = await scene.newUser();
  const yaml = 'meta: {kind: routine, id: "@me/brief"}\nprompt: Brief me\nschedule: {cron: "0 8 * * *"}';
  const { id } = (await user.post("/v1/routines/import", { yaml })).body.routine;
  await user.patch(`/v1/routines/${id}/enable`);
  const signInAgain = () => user.post("/v1/auth/login", { email: user.email, authKeyHex: user.authKeyHex });
  const runAt8 = async (day: string) => {
    cloud.clock.now = Date.parse(`${day}T08:00Z`);
    // The scheduler runs before the new sign-in, so nothing that a sign-in brings can help the
    // run. The session is needed only to read the history, whose first entry is the latest run.
    await use(createScheduler).runDue();
    await signInAgain();
    return (await user.get(`/v1/routines/${id}/history`)).body.runs[0];
  };

  // A lent key serves a run that the user starts himself, but it is not listed as kept, and the
  // scheduled run later that day finds no key.
  await user.post("/v1/byok/lend", { endpoints: keysFor("openai") });
  expect((await user.post(`/v1/routines/${id}/run-now`)).status).toBe(200);
  expect((await user.get("/v1/byok/kept")).body).toEqual({ kept: [], unattended: [] });
  expect((await runAt8("2031-05-05")).error_message).toContain("no key");

  expect((await user.put("/v1/byok/openai/kept", keysFor("openai").openai)).status).toBe(200);
  expect((await user.get("/v1/byok/kept")).body).toEqual({ kept: ["openai"], unattended: ["openai"] });
  vendors.answerNext("Feed the geese.");
  expect((await runAt8("2031-05-06")).output_preview).toBe("Feed the geese.");

  const sealed = cloud.db.prepare("SELECT sealed_key FROM kept_vendor_keys WHERE account_id = ?").pluck();
  const bytes = (sealed.get(user.id) as Buffer).toString("latin1");
  // Of the two, only the sealed bytes may be found: the key itself never stands on disk in plain
  // text.
  expect(findOnDisk(TEST_KEY, bytes)).toEqual([bytes]);
  await user.delete("/v1/byok/openai/kept");
  expect(findOnDisk(bytes)).toEqual([]);
  // The next day's run fails again, so the service has not held on to a copy in memory either.
  expect((await runAt8("2031-05-07")).error_message).toContain("no key");
});

test("a visit is counted without its account", async () => {
  const user = await scene.newUser();
  await user.post("/v1/analytics/event", { kind: "project_created", meta: {} });
  // The query has no condition, so the test also fails if the visit leaves a second row or one
  // that names the account.
  expect(scene.cloud.db.prepare("SELECT account_id, report FROM reports").all()).toEqual([
    { account_id: null, report: '{"kind":"project_created","meta":{}}' },
  ]);
});

test.each([
  ["/v1/dwp/validate", { yaml: "a: 1" }],
  ["/v1/dwp/import", { yaml: "a: 1" }],
  ["/v1/dwp/estimate", { refs: [] }],
  ["/v1/dwp/save-batch", { artifacts: [{ kind: "policy", content_yaml: "a: 1", suggested_name: "" }] }],
  ["/v1/marketplace/publish", { yaml_text: "a: 1", visibility: "public" }],
  ["/v1/pseudonymize/packs/validate-manifest", { manifest: {} }],
])(
  "an account whose documents have held the service waits a minute at %s, and nobody else does",
  async (path, body) => {
    const { clock, use } = scene.cloud;
    const [slow, other] = [await scene.newUser(), await scene.newUser()];
    // takeTime charges the account for the time that passes on the clock during the work. Moving
    // the clock inside the callback stands for five seconds of work.
    use(createRateLimits).takeTime(slow.id, () => {
      clock.now += 5_000;
    });
    expect((await slow.post(path, body)).status).toBe(429);
    // The bodies need not be valid. Any status but 429 shows that the request got past the time
    // limit.
    expect((await other.post(path, body)).status).not.toBe(429);
    clock.now += 60_000;
    expect((await slow.post(path, body)).status).not.toBe(429);
  },
);

test("whoever attaches a PDF that is slow to read can still have its text screened", async () => {
  const { clock, use } = scene.cloud;
  const [{ id }, limits] = [await scene.newUser(), use(createRateLimits)];
  // countTime starts a measurement and returns the function that ends it. Between the two calls 15
  // seconds pass and are charged.
  const endTime = limits.placeOf(id).countTime();
  clock.now += 15_000;
  endTime();
  // The charge blocks further work of the same sort, countTime, but not takeTime, so the two are
  // counted apart.
  expect(limits.takeTime(id, () => "screened")).toBe("screened");
  expect(limits.placeOf(id).countTime).toThrow("Wait a minute");
});

test("work during which a laptop has slept through the night keeps nobody waiting for longer than a minute", async () => {
  const { clock, use } = scene.cloud;
  const [{ id }, { takeTime }] = [await scene.newUser(), use(createRateLimits)];
  takeTime(id, () => {
    clock.now += 8 * 3_600_000;
  });
  expect(() => takeTime(id, () => {})).toThrow("Wait a minute");
  // Eight hours were measured, yet 60 seconds are enough to be let in again. The wait must not
  // grow with the measured time.
  clock.now += 60_000;
  expect(takeTime(id, () => "done")).toBe("done");
});
