/** Sends mails through the operator's mail server, in the background. What fails is tried again for a day. */
import { createTransport } from "nodemailer";
import { HOUR_MS, MINUTE_MS } from "#common/periods.ts";
import { migrate } from "#node/database.ts";
import { messageOf } from "#node/errors.ts";
import { isLoopbackHost } from "#node/privateAddress.ts";
import type { ServiceContext } from "../context.ts";
import { UnusableSetting } from "../deployment.ts";
import { createEncryption } from "./encryption.ts";
import { createScheduler } from "./scheduler.ts";

export interface OutgoingMail {
  readonly to: string;
  readonly subject: string;
  readonly text: string;
}

export interface MailFailure {
  readonly to: string;
  readonly reason: string;
  readonly isFinal: boolean;
}

const JOB = "send-mail";
const RETRIES_MS = [MINUTE_MS, 5 * MINUTE_MS, 30 * MINUTE_MS, ...Array<number>(24).fill(HOUR_MS)];
const TIMEOUT_MS = 30_000;

export function createOutgoingMail({ db, now, log, use, config: { env }, onClose }: ServiceContext) {
  const [encryption, scheduler] = [use(createEncryption), use(createScheduler)];
  const { CORVANE_SMTP_URL: server, CORVANE_MAIL_FROM: from } = env;
  if (server && !(/^smtps?:\/\/[^/]/.test(server) && URL.canParse(server)))
    throw new UnusableSetting(
      'CORVANE_SMTP_URL must be like "smtps://user:password@mail.example.org". In the password, write "/" as %2F, "#" as %23, "?" as %3F and "%" as %25.',
    );
  if (server && !from?.includes("@"))
    throw new UnusableSetting("CORVANE_SMTP_URL needs CORVANE_MAIL_FROM, the address that mails come from.");
  migrate(db, "outgoing-mails", [
    `CREATE TABLE outgoing_mails (
      key INTEGER PRIMARY KEY, recipient TEXT NOT NULL, mail TEXT NOT NULL, tries INTEGER NOT NULL DEFAULT 0,
      account_id TEXT REFERENCES accounts ON DELETE CASCADE
    ) STRICT;
    CREATE TRIGGER outgoing_mails_of_account AFTER DELETE ON accounts BEGIN
      DELETE FROM outgoing_mails WHERE recipient = old.email;
    END`,
  ]);
  const insert = db.prepare("INSERT INTO outgoing_mails (recipient, mail, account_id) VALUES (?, ?, ?)");
  const remove = db.prepare("DELETE FROM outgoing_mails WHERE key = ?");
  const select = db.prepare<[string], { mail: string; tries: number }>(
    "UPDATE outgoing_mails SET tries = tries + 1 WHERE key = ? RETURNING mail, tries",
  );
  const listeners: ((failure: MailFailure) => void)[] = [];
  const isHere = server !== undefined && isLoopbackHost(new URL(server).hostname);
  const transport = server
    ? createTransport(
        {
          url: server,
          connectionTimeout: TIMEOUT_MS,
          // Whoever stands on the way could take the server's offer of encryption out, and read the password.
          requireTLS: !isHere,
          // A mail server on this computer has a certificate for its public name, or one that it has signed itself.
          tls: { rejectUnauthorized: !isHere },
        },
        { from },
      )
    : undefined;
  onClose(() => transport?.close());

  /** A slow server takes longer than the first retry waits. */
  const underWay = new Set<string>();
  scheduler.handle(JOB, async ({ key }) => {
    if (underWay.has(key)) return scheduler.schedule({ kind: JOB, key, dueAt: now() + MINUTE_MS });
    const row = select.get(key);
    if (!row || !transport) return;
    const { to, ...mail }: OutgoingMail = JSON.parse(encryption.decryptCell(null, row.mail));
    // A crash while it is on its way must not lose it, and a second copy does less harm.
    const wait = RETRIES_MS[row.tries - 1];
    if (wait !== undefined) scheduler.schedule({ kind: JOB, key, dueAt: now() + wait });
    underWay.add(key);
    try {
      // As an object, an address with a comma stays one address.
      await transport.sendMail({ ...mail, to: { name: "", address: to } });
      scheduler.cancel(JOB, key);
      remove.run(key);
    } catch (failure) {
      const reason = messageOf(failure);
      log(`A mail could not be sent: ${reason}`.replace(/\p{Cc}+/gu, " "));
      if (wait === undefined) remove.run(key);
      for (const listener of listeners) listener({ to, reason, isFinal: wait === undefined });
    } finally {
      underWay.delete(key);
    }
  });

  return {
    isOn: transport !== undefined,
    /** Signs in to the mail server and sends nothing. Fails when that does. */
    verify: async () => void (await transport?.verify()),
    /** A mail that an account caused and that names it goes with that account. */
    send(mail: OutgoingMail, senderId: string | null): void {
      const sealed = encryption.encryptCell(null, JSON.stringify(mail));
      const { lastInsertRowid } = insert.run(mail.to, sealed, senderId);
      scheduler.schedule({ kind: JOB, key: String(lastInsertRowid), dueAt: now() });
    },
    onFailure: (listener: (failure: MailFailure) => void): void => void listeners.push(listener),
  };
}
