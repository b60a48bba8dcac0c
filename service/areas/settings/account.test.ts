/** The switch of private encryption, the export and the end of an account. */
import { afterEach, beforeEach, expect, test } from "vitest";
import { createInvitations } from "../../services/auth/invitations.ts";
import type { CreateAccessFixture } from "../../testing/areaFixtures.ts";
import { quietHoursAroundNow } from "../../testing/quietHours.ts";
import {
  newProof,
  register,
  startTestCloud,
  type TestAccount,
  type TestCloud,
} from "../../testing/testCloud.ts";
import { createConversationShares } from "../history/shares.ts";
import { uploadConversation } from "../history/testing/conversations.ts";

/**
 * The pattern finds the fixture of each area by its path and loads it at once, so an area that
 * adds a testing/access.ts takes part in the deletion test without being named here.
 */
const FIXTURES = import.meta.glob<CreateAccessFixture>("../**/testing/access.ts", {
  eager: true,
  import: "default",
});

let cloud: TestCloud;
let ada: TestAccount;
// Each test gets a new cloud and a new Ada. Her application as a tester has to come before she
// registers, and leaves a row that the deletion test looks for.
beforeEach(async () => {
  cloud = startTestCloud();
  // Only who has no account yet can apply as a tester.
  const confirmations = ["isAdult", "notSanctioned", "agreedTerms", "dataAck", "voluntaryAck"];
  const confirmed = Object.fromEntries(confirmations.map((name) => [name, true]));
  const application = { email: "ada@example.org", legalName: "Ada Lovelace", ...confirmed };
  await cloud.browser().post("/api/tester/signup", application);
  ada = await register(cloud, application.email);
});
afterEach(() => cloud.close());

/**
 * The same hex stands in both fields, so a test can recognise a blob by it, wherever it turns up.
 */
const blobOf = (hex: string) => JSON.stringify({ iv: hex, ciphertext: hex });
/**
 * What is given in more comes last and can replace the defaults. The eight hashes are "ab"
 * repeated to 64 digits, which the export test looks for as "abababab".
 */
const enable = (more = {}) =>
  ada.post("/v1/user/encryption/enable", {
    encryption_salt: newProof().argon2Salt,
    recovery_code_hashes: Array(8).fill("ab".repeat(32)),
    ...more,
  });
const me = async () => (await ada.get("/v1/auth/me")).body.user;

test("Private mode keeps its first salt and check value, and moves the vendor keys in the same step or not at all", async () => {
  await ada.post("/v1/byok/openai", { key_blob: blobOf("01"), label: "Mine" });
  // Ada has a key for OpenAI that this list leaves out. Switching anyway would strand it under the
  // old encryption, so the whole step is refused and the mode stays "shared".
  expect((await enable({ vendor_keys: {} })).body.error).toBe("vendor_keys_changed");
  expect((await me()).encryption_mode).toBe("shared");

  await enable({ key_check: "first", vendor_keys: { openai: blobOf("02") } });
  const { encryption_salt } = await me();
  // The key was exchanged in the same request as the switch, and its label, which wasn't sent
  // again, is still there.
  expect((await ada.get("/v1/byok/openai")).body).toMatchObject({ key_blob: blobOf("02"), label: "Mine" });
  // A second switch is refused and leaves the salt alone; what is already encrypted depends on the
  // first one.
  expect([(await enable()).status, (await me()).encryption_salt]).toEqual([409, encryption_salt]);
  // An offer counts only while there is no check value. Afterwards the answer is the stored one,
  // here "first".
  expect((await ada.post("/v1/user/encryption/key-check", { offer: "second" })).body).toEqual({
    key_check: "first",
  });
});

test("a tab that has missed a switch stores nothing readable, and nothing under a key that is gone", async () => {
  await enable();
  const { encryption_salt } = await me();
  // The upload names the salt its key was made with, by which the server can tell whether that key
  // still holds.
  const encrypted = { conversationId: "c", tool: "dw-web", encrypted: true, blob: "sealed", encryption_salt };
  expect((await uploadConversation(ada, { id: "plain" })).status).toBe(409);
  // A salt of null is what a tab sends that still believes the account isn't encrypted.
  expect((await ada.post("/v1/byok/openai", { key_blob: blobOf("01"), encryption_salt: null })).status).toBe(
    409,
  );
  expect((await ada.post("/v1/sync/upload", encrypted)).status).toBe(200);

  // The sealed conversation is still stored, so switching off on condition that everything is
  // decrypted fails. Without a body there is no such condition, and it succeeds.
  expect((await ada.post("/v1/user/encryption/disable", { require_all_decrypted: true })).status).toBe(409);
  expect((await ada.send("POST", "/v1/user/encryption/disable")).status).toBe(200);
  // The very upload that was accepted above is refused now, because its salt went with the switch.
  expect((await ada.post("/v1/sync/upload", encrypted)).status).toBe(409);
});

test("clearing the routing telemetry erases its events", async () => {
  await ada.post("/v1/telemetry/routing", { vendor: "openai" });
  const reports = async () => (await ada.get("/v1/auth/export")).body.reports;
  expect(await reports()).toHaveLength(1);
  // The path speaks of something else, but the events posted to the routing telemetry are what it
  // erases.
  await ada.delete("/v1/telemetry/crowd-wisdom");
  expect(await reports()).toEqual([]);
});

test("the export is indented JSON with the account's data and none of its secrets", async () => {
  const { key } = (await ada.post("/v1/api-keys", { label: "Script" })).body;
  await ada.post("/v1/byok/openai", { key_blob: blobOf("c0ffee") });
  await ada.get("/v1/sync/backup");
  await ada.post("/v1/account/preferences", { display_name: "Ada" });
  // The readable conversation has to be uploaded before Private mode is enabled, as it would be
  // refused afterwards.
  await uploadConversation(ada, { id: "c", answer: "Twelve geese" });
  await enable({ key_check: "the-check-value" });
  const { text, body } = await ada.get("/v1/auth/export");
  // The body is parsed from the text, so writing it again with two spaces must give the same
  // characters.
  expect(text).toBe(JSON.stringify(body, null, 2));
  expect(body).toMatchObject({
    account: { name: "Ada" },
    application_keys: [{ label: "Script" }],
    conversations: [{ blob: expect.stringContaining("Twelve geese") }],
  });
  for (const secret of [key, '"cell"', "c0ffee", "the-check-value", "abababab", ada.authKeyHex])
    expect(text).not.toContain(secret);
});

/** A new table with an account's rows belongs into one of these two lists. */
const SECTION_OF_TABLE: Record<string, string> = {
  accounts: "account",
  audit_actors: "audit_events",
  buckets: "custom_storage",
  market_comments: "marketplace_comments",
  market_installs: "marketplace_installs",
  market_items: "marketplace_items",
  market_scores: "marketplace_scores",
  market_ratings: "marketplace_ratings",
  market_submissions: "marketplace_submissions",
  memory_revisions: "memories",
  routine_runs: "routines",
  rule_pack_installs: "installed_packs",
  sessions: "devices",
  share_receipts: "shared_answers",
  social_connections: "connections",
  social_events: "feed_events",
  social_group_members: "groups",
  social_handles: "handle",
  social_threads: "group_threads",
  space_members: "spaces",
  waiting_notices: "waiting_notifications",
  whiteboard_participants: "block_whiteboards",
  work_comments: "work",
};
/**
 * Tables named here are passed over by the test below, so an entry means that the export doesn't
 * have to show them.
 */
const SECRETS_AND_BOOKKEEPING = [
  "account_keys",
  "bucket_copies",
  "conversation_changes",
  "jobs",
  "known_browsers",
  "mails",
  "notification_once_keys",
  "one_time_tokens",
  "outgoing_mails",
  "passage_texts",
  "passphrase_recovery",
  "read_conversations",
  "read_messages",
  "readable_turns",
  "recovery_codes",
  "second_factors",
  "sensitive_conversations",
];

test("every table that refers to accounts has its section in the export", async () => {
  const tables = cloud.db
    .prepare<[], string>(
      `SELECT DISTINCT name FROM sqlite_master, pragma_foreign_key_list(name) WHERE "table" = 'accounts'`,
    )
    .pluck()
    .all()
    .filter((table) => !SECRETS_AND_BOOKKEEPING.includes(table));
  const { body } = await ada.get("/v1/auth/export");
  // A table without an entry in SECTION_OF_TABLE must have a section of its own name:
  // market_scores is looked for as marketplace_scores, an unlisted one as itself. Only the
  // section's presence counts, so it may be empty, and a failure prints the tables that lack one.
  expect(tables.filter((table) => !((SECTION_OF_TABLE[table] ?? table) in body))).toEqual([]);
});

test("deleting an account leaves no trace of it in any column of any table", async () => {
  const secret = "only-adas-own";
  // Each area's fixture writes rows for Ada that carry the secret, so her data can be found where
  // neither her id nor her address stands.
  for (const createFixture of Object.values(FIXTURES)) await createFixture({ cloud, owner: ada, secret });
  // Her invitation reaches one account at once, and waits for the end of another's quiet hours.
  const { team } = (await ada.post("/v1/people/CREATE_TEAM", { name: secret })).body;
  for (const enabled of [false, true]) {
    const other = await register(cloud, `quiet-${enabled}@example.org`);
    await other.patch("/v1/account/notification-prefs", {
      quiet_hours: { ...quietHoursAroundNow(), enabled },
    });
    await ada.post("/v1/people/INVITE_TEAM_MEMBER", { id: team.id, email: other.email });
    // Rows of other accounts name her too.
    await ada.post("/v1/social/connections", { recipientId: other.id });
    await uploadConversation(other, { id: "for-her" });
    const share = { mode: "copy", target_type: "user", target_id: ada.id } as const;
    // The share belongs to the other account but names Ada as its target, so deleting only the
    // rows she owns wouldn't be enough.
    cloud.use(createConversationShares).add(other.id, "for-her", share);
  }
  // Some rows know her by her address alone.
  cloud.use(createInvitations).invite(ada.email);
  cloud.use(createInvitations).giveParentalConsent(ada.email);
  const tablesWithTraces = () =>
    cloud.db
      .prepare<[], string>("SELECT name FROM sqlite_master WHERE type = 'table'")
      .pluck()
      .all()
      .filter((table) => {
        // Joins all cells of a table into one text and searches that, so a new column is covered
        // without being named. A table's name can't be a bound parameter and is put into the
        // statement in quotes.
        const cells = cloud.db.prepare(`SELECT * FROM "${table}"`).raw().all().join();
        // The audit chain and the books outlive an account under a pseudonym, and name models, as some fixtures do with
        // the secret.
        const traces = ["audit_events", "calls"].includes(table)
          ? [ada.id, ada.email, "owners-session"]
          : [ada.id, ada.email, secret];
        return traces.some((trace) => cells.includes(trace));
      });
  // Without finding traces before the deletion, the empty list after it would prove nothing.
  expect(tablesWithTraces()).toEqual(
    expect.arrayContaining([
      "notifications",
      "notification_once_keys",
      "waiting_notices",
      "tester_applications",
    ]),
  );
  expect(tablesWithTraces().length).toBeGreaterThan(10);
  await ada.delete("/v1/auth/me", { confirm: "DELETE" });
  expect(tablesWithTraces()).toEqual([]);
});
