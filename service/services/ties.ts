/**
 * All that hangs on an account, and on a membership in a space: each column that names a person, with what becomes of
 * it when the person goes. Who ends an account, or tells what ended with it, goes by these lists, and
 * `tests/leaving.test.ts` holds the database to them: a new column that names somebody must be added here.
 */

/**
 * - `ends`: goes with the person.
 * - `stays`: others work with it. Only the person goes out of it.
 * - `passes on`: belongs to somebody else then, among several to the one with the most rights.
 */
export type Fate = "ends" | "stays" | "passes on";

export const TIES_OF_ACCOUNT = {
  // The ways in, and what would let the same address register again.
  "sessions.account_id": "ends",
  "application_keys.account_id": "ends",
  "known_browsers.account_id": "ends",
  "device_identities.account_id": "ends",
  "one_time_tokens.account_id": "ends",
  "telegram_links.account_id": "ends",
  "second_factors.account_id": "ends",
  "recovery_codes.account_id": "ends",
  "passphrase_recovery.account_id": "ends",
  "social_handles.account_id": "ends",
  "accounts.email": "ends",
  "invitations.email": "ends",
  "parental_consents.email": "ends",
  "space_invitations.email": "ends",
  "tester_applications.email": "ends",
  "access_requests.email": "ends",
  // What works for the person.
  "routines.account_id": "ends",
  "routine_runs.account_id": "ends",
  "agent_runs.account_id": "ends",
  "jobs.account_id": "ends",
  "kept_vendor_keys.account_id": "ends",
  "team_keys.account_id": "ends",
  "buckets.account_id": "ends",
  "bucket_copies.account_id": "ends",
  "budget_envelopes.account_id": "ends",
  "budget_alerts.account_id": "ends",
  // What is theirs alone.
  "account_keys.account_id": "ends",
  "records.account_id": "ends",
  "projects.account_id": "ends",
  "conversations.account_id": "ends",
  "conversation_changes.account_id": "ends",
  "conversation_turns.account_id": "ends",
  "turn_notes.account_id": "ends",
  "readable_turns.account_id": "ends",
  "read_messages.account_id": "ends",
  "read_conversations.account_id": "ends",
  "sensitive_conversations.account_id": "ends",
  "attached_texts.account_id": "ends",
  "kept_originals.account_id": "ends",
  "local_conversations.account_id": "ends",
  "passage_texts.owner": "ends",
  "sources.account_id": "ends",
  "memory_reviews.account_id": "ends",
  "learned_facts.account_id": "ends",
  "artifacts.account_id": "ends",
  "artifact_revocations.account_id": "ends",
  "rule_pack_installs.account_id": "ends",
  "access_log.account_id": "ends",
  "audit_actors.account_id": "ends",
  "audit_actors.actor": "ends",
  "audit_programs.account_id": "ends",
  "reports.account_id": "ends",
  "consents.account_id": "ends",
  "bug_reports.account_id": "ends",
  // What they were told, and what bears their name.
  "notifications.account_id": "ends",
  "notifications.sender_id": "ends",
  "notification_once_keys.account_id": "ends",
  "waiting_notices.account_id": "ends",
  "waiting_notices.sender_id": "ends",
  "mails.account_id": "ends",
  "mails.recipient": "ends",
  "outgoing_mails.account_id": "ends",
  "outgoing_mails.recipient": "ends",
  "conversation_shares.account_id": "ends",
  "shared_conversations.account_id": "ends",
  "share_receipts.account_id": "ends",
  "market_items.account_id": "ends",
  "market_submissions.account_id": "ends",
  "market_installs.account_id": "ends",
  "market_scores.account_id": "ends",
  "market_ratings.account_id": "ends",
  "market_comments.account_id": "ends",
  "social_connections.sender_id": "ends",
  "social_connections.recipient_id": "ends",
  "social_events.account_id": "ends",
  // Their part in what belongs to several.
  "space_members.account_id": "ends",
  "space_invitations.account_id": "ends",
  "whiteboard_participants.account_id": "ends",
  "social_group_members.account_id": "ends",
  // What others work with.
  "room_entries.account_id": "stays",
  "team_memories.author_id": "stays",
  "work_comments.author_id": "stays",
  "social_threads.account_id": "stays",
  "accounts.invited_by": "stays",
  "budget_envelopes.set_by": "stays",
  "whiteboard_participants.sponsor_id": "stays",
  "calls.account_id": "stays",
  "audit_events.actor": "stays",
  "spaces.owner_id": "passes on",
  "whiteboards.account_id": "passes on",
  "memories.account_id": "passes on",
  "memory_revisions.account_id": "passes on",
} as const satisfies Record<string, Fate>;

/** Columns of what belongs to a space, with what becomes of it when one of the members leaves. */
export const TIES_OF_MEMBERSHIP = {
  "space_members.account_id": "ends",
  "space_invitations.account_id": "ends",
  "space_invitations.email": "ends",
  // An agent's run in one of the team's tasks. Its task stands in what is encrypted.
  "agent_runs.account_id": "ends",
  "spaces.owner_id": "passes on",
  "room_entries.account_id": "stays",
  "team_memories.author_id": "stays",
  "memories.account_id": "stays",
  "calls.account_id": "stays",
  // Each of them belongs to a space or to a person.
  "whiteboards.account_id": "stays",
  "projects.account_id": "stays",
  // The team has seen it work with that key, and its administrators can replace it.
  "team_keys.account_id": "stays",
  "budget_envelopes.account_id": "stays",
  "budget_envelopes.set_by": "stays",
} as const satisfies Record<string, Fate>;

/** What lets somebody in or works for them while they are away. It ends at once, before all else. */
export const FIRST_TIES = [
  "sessions.account_id",
  "one_time_tokens.account_id",
  "telegram_links.account_id",
  "routines.account_id",
  "jobs.account_id",
  "team_keys.account_id",
  "invitations.email",
  "space_invitations.email",
  "access_requests.email",
] as const satisfies readonly (keyof typeof TIES_OF_ACCOUNT)[];

/**
 * These end with the account itself: who takes over a space or a whiteboard goes by them, and until the last text is
 * deleted, the search's index still reads what waits for it with the account's key.
 */
const LAST_TIES: readonly string[] = [
  "accounts.email",
  "account_keys.account_id",
  "space_members.account_id",
  "whiteboard_participants.account_id",
  "social_group_members.account_id",
] satisfies (keyof typeof TIES_OF_ACCOUNT)[];

/** What ends a few rows at a time, before the account itself. What others needed has been passed on by then. */
export const GRADUAL_TIES: readonly string[] = [
  ...Object.entries(TIES_OF_ACCOUNT).flatMap(([tie, fate]) =>
    fate === "ends" && !LAST_TIES.includes(tie) ? tie : [],
  ),
  "memories.account_id",
];
