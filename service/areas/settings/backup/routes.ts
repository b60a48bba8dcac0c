/** The key of the account's backup folder, and what its computers tell of it. */
import { type BackupReport, backupApi } from "#common/api/settings/backup.ts";
import { isoDate } from "#node/commands.ts";
import { createBackupKey } from "#node/history/backupFolder.ts";
import { defineRoutes } from "../../../routes.ts";
import { createSessions } from "../../../services/auth/sessions.ts";
import { createEncryption } from "../../../services/encryption.ts";
import { createRecords } from "../../../services/records.ts";

/**
 * A report as it is stored. The session's id decides later whether the report is still shown, and
 * it is taken off before the report leaves the service.
 */
interface KeptReport extends BackupReport {
  readonly sessionId: string;
}

export default defineRoutes(backupApi, ({ now, use }) => {
  const [records, encryption, sessions] = [use(createRecords), use(createEncryption), use(createSessions)];

  // Makes the key when it is first asked for and stores it encrypted for the account. Later calls
  // decrypt that stored cell, so all computers of the account get the same key.
  function ensureKey(accountId: string): string {
    const kept = records.find<{ cell: string }>(accountId, "backup-key");
    if (kept) return encryption.decryptCell(accountId, kept.cell);
    const key = createBackupKey();
    records.put(accountId, "backup-key", { cell: encryption.encryptCell(accountId, key) });
    return key;
  }

  // Reading can write here, because the first read makes the key. Reports from sessions that are
  // no longer open are left out of the answer.
  return {
    "GET /v1/sync/backup": ({ account }) => ({
      key: ensureKey(account.id),
      reports: records
        .list<KeptReport>(account.id, "backup-report")
        .filter(({ sessionId }) => sessions.isOpen(sessionId))
        .map(({ sessionId: _, ...report }) => report),
    }),
    "POST /v1/sync/backup": ({ account, session, body }) => {
      // The time and the session's id stand after the spread, so they win over fields of the same
      // name in the body.
      const report: KeptReport = { ...body, at: isoDate(now()), sessionId: session.id };
      records.put(account.id, "backup-report", report, session.id);
      return {};
    },
  };
});
