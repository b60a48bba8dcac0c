/**
 * The mails of the service. With a mail server they are sent. Without one nothing leaves this computer: they stand on its
 * local page, and encrypted in the database, because their links open accounts. The log gets address and link only:
 * subject and text can be an account's content.
 */
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../context.ts";
import { createAccounts } from "./accounts.ts";
import { createDirectory } from "./directory.ts";
import { createEncryption } from "./encryption.ts";
import { createOutgoingMail } from "./outgoingMail.ts";
import { plainWords } from "./plainWords.ts";
import { createRateLimits } from "./rateLimits.ts";

export interface Mail {
  readonly to: string;
  readonly subject: string;
  readonly text: string;
  /** Path in the web app. */
  readonly path?: string;
}

export type SentMail = Mail & {
  readonly at: number;
  readonly link?: string;
  /** Its words are the receiver's own, such as a routine's result. */
  readonly isOwn?: true;
};

const KEPT = 100;

const DAY_MINUTES = 24 * 60;
/** Mails a day that accounts may cause to others: all together, and one of them. */
const CAUSED_BY_ALL = 500;
const CAUSED_BY_ONE = 50;
/** Together with all whom they have let in, or a few made-up people would use up everybody's. */
const CAUSED_BY_PARTY = 100;
/** What an account may have sent to itself: a mail server that has done enough for the day takes nobody's mails. */
const TO_ITSELF = 100;

export function createMailbox({ db, now, log, use, config: { webOrigin } }: ServiceContext) {
  const [encryption, outgoing] = [use(createEncryption), use(createOutgoingMail)];
  const [accounts, limits] = [use(createAccounts), use(createRateLimits)];
  const directory = use(createDirectory);
  const limitListeners: (() => void)[] = [];
  migrate(db, "mailbox", [
    `CREATE TABLE IF NOT EXISTS mails (key INTEGER PRIMARY KEY, recipient TEXT NOT NULL, mail TEXT NOT NULL) STRICT;
  CREATE TRIGGER IF NOT EXISTS mails_of_account AFTER DELETE ON accounts BEGIN
    DELETE FROM mails WHERE recipient = old.email;
  END`,
    "ALTER TABLE mails ADD COLUMN account_id TEXT REFERENCES accounts ON DELETE CASCADE",
    encryption.encryptColumn("mails", "mail", { owner: "NULL" }),
  ]);
  const insert = db.prepare("INSERT INTO mails (recipient, mail, account_id) VALUES (?, ?, ?)");
  const trim = db.prepare("DELETE FROM mails WHERE key <= ?");
  const latest = db.prepare<[], string>("SELECT mail FROM mails ORDER BY key DESC").pluck();
  const linked = (mail: Omit<SentMail, "link">): SentMail => ({
    ...mail,
    ...(mail.path && { link: webOrigin + mail.path }),
  });

  function mayWriteTo(accountId: string): boolean {
    const account = accounts.get(accountId);
    return !outgoing.isOn || account.email_verified_at !== null || accounts.isOperator(account);
  }

  function deliver(mail: Mail & Pick<SentMail, "isOwn">, senderId: string | null): void {
    if (outgoing.isOn) {
      const { to, subject, text, path } = mail;
      outgoing.send({ to, subject, text: path ? `${text}\n\n${webOrigin}${path}` : text }, senderId);
      return;
    }
    const sent = { ...mail, at: now() };
    const { lastInsertRowid } = insert.run(
      mail.to,
      encryption.encryptCell(null, JSON.stringify(sent)),
      senderId,
    );
    trim.run(Number(lastInsertRowid) - KEPT);
    const { link } = linked(sent);
    const line = `Mail to ${mail.to}: ${link ?? "it stands on the local page."}`;
    // An address is other people's text, which must neither forge a line of the log nor steer the terminal.
    log(line.replace(/\p{Cc}+/gu, " "));
  }

  /** Whether the day has room for one more mail of this account to somebody else. */
  function takeTurn(senderId: string): boolean {
    if (!outgoing.isOn) return true;
    // Whoever runs the service invites all of its people in one evening.
    const isBound = !accounts.isOperator(accounts.get(senderId));
    if (isBound && limits.count(`mails of ${senderId}`, CAUSED_BY_ONE, DAY_MINUTES) !== undefined)
      return false;
    for (const inviterId of accounts.listInviters(senderId).slice(1))
      if (limits.count(`mails of guests of ${inviterId}`, CAUSED_BY_PARTY, DAY_MINUTES) !== undefined)
        return false;
    if (limits.count("mails of accounts", CAUSED_BY_ALL, DAY_MINUTES) === undefined) return true;
    for (const listener of limitListeners) listener();
    return false;
  }

  /** Words that an account has chosen, as they may stand in somebody else's mail. */
  const cleanWords = (senderId: string, text: string): string =>
    plainWords(text, {
      address: accounts.get(senderId).email,
      handle: `@${directory.require(senderId).handle}`,
    });

  return {
    sendsReally: outgoing.isOn,

    /**
     * Whether an account gets mails whose words are its own choice, and causes mails to others: anybody can register a
     * stranger's address.
     */
    mayWriteTo,
    cleanWords,

    /** In the service's own words, to whoever needs it to get in or to be safe. The caller limits how often. */
    send: (mail: Mail): void => deliver(mail, null),

    /**
     * What an account has sent to itself, with a routine or by its notices. Answers whether it was sent. Of warnings, each
     * kind counts apart, so that nothing else keeps them away.
     */
    sendToOwner(accountId: string, mail: Omit<Mail, "to">, warning = ""): boolean {
      const counted = `mails to ${accountId} ${warning}`;
      if (outgoing.isOn && limits.count(counted, TO_ITSELF, DAY_MINUTES) !== undefined) return false;
      deliver({ ...mail, to: accounts.get(accountId).email, isOwn: true }, null);
      return true;
    },

    /**
     * The one way for a mail that an account causes to somebody else: its names lose their addresses, and it goes with
     * that account. Answers whether it was sent.
     */
    sendFor(senderId: string, mail: Mail): boolean {
      if (!mayWriteTo(senderId) || !takeTurn(senderId)) return false;
      const [subject, text] = [cleanWords(senderId, mail.subject), cleanWords(senderId, mail.text)];
      deliver({ ...mail, subject, text }, senderId);
      return true;
    },
    /** Hears that accounts have caused all the mails of a day. */
    onLimit: (listener: () => void): void => void limitListeners.push(listener),

    /** The latest first. */
    list: (): readonly SentMail[] =>
      latest.all().map((mail) => linked(JSON.parse(encryption.decryptCell(null, mail)))),
  };
}
