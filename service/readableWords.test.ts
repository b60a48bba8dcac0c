/**
 * Where a copy of the database shows the users' words. Each area's `testing/access.ts` writes a secret into whatever it
 * keeps. A column in which it can be read belongs into this list only if README's table of what is encrypted says so.
 */
import { expect, onTestFinished, test } from "vitest";
import type { CreateAccessFixture } from "./testing/areaFixtures.ts";
import { register, startTestCloud } from "./testing/testCloud.ts";

const READABLE = [
  "application_keys.label",
  "artifacts.artifact_id",
  "artifacts.slug",
  "audit_events.model_id",
  "calls.model",
  "conversation_shares.note",
  "conversation_titles.search_text",
  "conversations.search_text",
  "conversations.title",
  "mails.recipient",
  "market_submissions.listing",
  "projects.system_prompt",
  "projects.title",
  "room_entries.content",
  "social_events.title",
  "social_groups.description",
  "social_groups.name",
  "social_threads.content",
  "social_threads.title",
  "sources.title",
  "space_invitations.email",
  "spaces.name",
  "team_keys.label",
  "whiteboards.title",
  "work_attachments.name",
  "work_comments.body",
  "work_items.acceptance_criteria",
  "work_items.description",
  "work_items.labels",
  "work_items.title",
  "work_records.data",
];

/** Tables into which no area's `testing/access.ts` writes, so that this test knows nothing of them. */
const UNTRIED = `
  access_requests artifact_revocations attached_texts audit_programs bucket_copies bucket_migrations buckets
  budget_alerts budget_envelopes bug_reports consents conversation_pieces device_identities dlp_profile help_vectors kept_originals kept_vendor_keys learned_facts local_conversations
  market_ratings market_scores memory_review_sources oauth_clients outgoing_mails parental_consents passphrase_recovery
  read_conversations
  read_messages readable_turns recovery_codes report_signing_key reports rule_pack_installs second_factors
  sensitive_conversations share_receipts shared_conversations team_policies telegram_links tester_applications
  turn_notes whiteboard_blocks whiteboard_updates whiteboard_versions work_attempts work_dependencies`;

/** Columns that it leaves empty in all rows. Those for ids and times need no line. */
const UNTRIED_COLUMNS = `
  access_log.program accounts.name accounts.provider accounts.encryption_salt accounts.recovery_code_hashes
  accounts.date_of_birth accounts.key_check accounts.invited_by accounts.provider_subject audit_events.action
  calls.redactions calls.reuse_kind calls.program conversations.sealed_head conversations.earlier_salt
  memory_reviews.decision memory_revisions.rationale passage_texts.waits_for rooms.summary session_tokens.renews
  sessions.flow sources.url sources.error spaces.description work_items.source`;

test("the users' words can be read in no other place of the database", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const owner = await register(cloud, "ada@example.org");
  const fixtures = import.meta.glob<CreateAccessFixture>("./areas/**/testing/access.ts", {
    eager: true,
    import: "default",
  });
  const secret = "only-adas-own";
  for (const createFixture of Object.values(fixtures)) await createFixture({ cloud, owner, secret });
  const { db } = cloud;
  const tables = db
    .prepare<[], string>("SELECT name FROM sqlite_master WHERE type = 'table' ORDER BY name")
    .pluck()
    .all();
  const rowsOf = (table: string) => db.prepare<[], Record<string, unknown>>(`SELECT * FROM "${table}"`).all();
  const readable = tables.flatMap((table) =>
    rowsOf(table).flatMap((row) =>
      Object.keys(row).flatMap((column) =>
        String(row[column]).includes(secret) ? `${table}.${column}` : [],
      ),
    ),
  );
  expect([...new Set(readable)].sort(), "encrypt a new column, or tell README's readers").toEqual(READABLE);
  const empty = tables.filter((table) => rowsOf(table).length === 0);
  expect(empty, "write the secret into a new table in the area's testing/access.ts").toEqual(
    UNTRIED.trim().split(/\s+/),
  );
  const selectTextColumns = db
    .prepare<[string], string>("SELECT name FROM pragma_table_info(?) WHERE type = 'TEXT'")
    .pluck();
  const unwritten = tables.flatMap((table) => {
    const rows = rowsOf(table);
    const columns = selectTextColumns.all(table).filter((column) => !/_(?:id|at)$/.test(column));
    return columns.flatMap((column) =>
      rows.length > 0 && rows.every((row) => !row[column]) ? `${table}.${column}` : [],
    );
  });
  expect(unwritten, "write the secret into a new column, too").toEqual(UNTRIED_COLUMNS.trim().split(/\s+/));
});
