/**
 * The mails that the service would send. Nothing leaves this computer: they stand in its log and on its local page,
 * and nowhere else, because their links open accounts.
 */
export interface Mail {
  readonly to: string;
  readonly subject: string;
  readonly text: string;
  /** Path in the web app. */
  readonly path?: string;
}

export type SentMail = Mail & { readonly at: number; readonly link?: string };
export type Mailbox = ReturnType<typeof createMailbox>;

const KEPT = 100;

export function createMailbox(options: {
  webOrigin: string;
  now: () => number;
  log: (line: string) => void;
}) {
  const { webOrigin, now, log } = options;
  let mails: SentMail[] = [];
  return {
    send(mail: Mail): void {
      const sent = { ...mail, at: now(), ...(mail.path && { link: webOrigin + mail.path }) };
      mails = [sent, ...mails].slice(0, KEPT);
      log(`Mail to ${mail.to}: ${mail.subject}. ${mail.text}${sent.link ? ` ${sent.link}` : ""}`);
    },
    /** The latest first. */
    list: (): readonly SentMail[] => mails,
  };
}
