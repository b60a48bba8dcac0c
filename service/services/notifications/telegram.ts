/**
 * The operator's Telegram bot: which account's private chat is which, and the way to write there. What the bot answers
 * to commands is decided by whoever handles them.
 */
import { setTimeout as delay } from "node:timers/promises";
// The other build refuses its own requests once a bundler has renamed its classes.
import { Bot, GrammyError } from "grammy/web";
import type { TelegramScope } from "#common/api/settings/notifications.ts";
import { parseJson } from "#common/normalise.ts";
import { splitText } from "#common/splitText.ts";
import { migrate } from "#node/database.ts";
import { createKeyedQueue } from "#node/queue.ts";
import type { ServiceContext } from "../../context.ts";
import { Refusal, refuse } from "../../errors.ts";
import { createAccountExport } from "../accountExport.ts";
import { createAccounts } from "../accounts.ts";
import { createOneTimeTokens } from "../auth/tokens.ts";

const LINK_MINUTES = 10;
/** The most that one message takes. */
const MESSAGE_LENGTH = 4_096;
const RESTART_MS = 5 * 60_000;
const LONGEST_WAIT_SECONDS = 60;
const ONLY_TEXT = "I can read text alone, so nothing of this was kept or answered. Please write it.";

export interface TelegramLink {
  readonly accountId: string;
  readonly chatId: number;
  readonly scopes: readonly TelegramScope[];
}

export interface TelegramCommand {
  readonly scope: TelegramScope;
  readonly description: string;
  /** Whether a model is asked, which may take minutes. */
  readonly isSlow?: boolean;
  /** A failure is answered with a sentence that gives nothing away. */
  run(link: TelegramLink, text: string): Promise<string>;
}

export function createTelegram({ db, config, log, use, onClose }: ServiceContext) {
  const [accounts, tokens] = [use(createAccounts), use(createOneTimeTokens)];
  migrate(db, "telegram", [
    `CREATE TABLE telegram_links (
      account_id TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE, chat_id INTEGER NOT NULL UNIQUE,
      scopes TEXT NOT NULL
    ) STRICT`,
  ]);
  const put = db.prepare("INSERT OR REPLACE INTO telegram_links VALUES (?, ?, ?)");
  const drop = db.prepare("DELETE FROM telegram_links WHERE account_id = ?");
  const dropChat = db.prepare("DELETE FROM telegram_links WHERE chat_id = ?");
  type Row = { accountId: string; chatId: number; scopes: string };
  const COLUMNS = "account_id AS accountId, chat_id AS chatId, scopes";
  const byAccount = db.prepare<[string], Row>(`SELECT ${COLUMNS} FROM telegram_links WHERE account_id = ?`);
  const byChat = db.prepare<[number], Row>(`SELECT ${COLUMNS} FROM telegram_links WHERE chat_id = ?`);
  const toLink = (row: Row | undefined): TelegramLink | undefined =>
    row && { ...row, scopes: parseJson(row.scopes) as TelegramScope[] };
  use(createAccountExport).add((accountId) => ({ telegram_links: toLink(byAccount.get(accountId)) ?? null }));

  const token = config.env.CORVANE_TELEGRAM_TOKEN?.trim();
  const bot = token
    ? new Bot(token, config.telegramOrigin ? { client: { apiRoot: config.telegramOrigin } } : {})
    : undefined;
  const commands = new Map<string, TelegramCommand>();
  const questions = createKeyedQueue();
  let isClosed = false;
  let isRunning = false;
  let restart: NodeJS.Timeout | undefined;

  async function post(chatId: number, text: string): Promise<void> {
    try {
      await bot?.api.sendMessage(chatId, text, { link_preview_options: { is_disabled: true } });
    } catch (failure) {
      // A chat takes about one message in a second, and a long answer has several.
      const seconds = failure instanceof GrammyError ? (failure.parameters.retry_after ?? 0) : 0;
      if (seconds === 0 || seconds > LONGEST_WAIT_SECONDS || isClosed) throw failure;
      await delay(seconds * 1_000, undefined, { ref: false });
      await post(chatId, text);
    }
  }

  async function write(chatId: number, text: string): Promise<void> {
    try {
      for (const part of splitText(text, MESSAGE_LENGTH)) await post(chatId, part);
    } catch (failure) {
      // The user has blocked the bot or is gone: there is nobody to write to until they link it anew.
      if (failure instanceof GrammyError && failure.error_code === 403) dropChat.run(chatId);
      throw failure;
    }
  }

  function link(chatId: number, code: string): string {
    const issued = tokens.read<{ accountId: string; scopes: string[] }>("telegram-link", code);
    if (!issued || issued === "expired")
      return "This link is not valid any more. Make a new one in Corvane's notification settings.";
    // Whoever sends their own link to somebody would get what that person notes and asks.
    const earlier = byChat.get(chatId);
    if (earlier && earlier.accountId !== issued.accountId)
      return "This chat belongs to another Corvane account. Disconnect it in that account's notification settings first.";
    tokens.spend(code);
    put.run(issued.accountId, chatId, JSON.stringify(issued.scopes));
    return `This chat is connected to the Corvane account ${accounts.get(issued.accountId).email}.`;
  }

  async function answer(chatId: number, name: string, text: string): Promise<string> {
    if (name === "start" && text) return link(chatId, text);
    const known = toLink(byChat.get(chatId));
    if (!known) return "Connect this chat first, in Corvane's notification settings.";
    const command = commands.get(name);
    if (!command) return `I know ${[...commands.keys()].map((word) => `/${word}`).join(" and ")}.`;
    if (!known.scopes.includes(command.scope)) return `/${name} is switched off in your Corvane settings.`;
    if (!text) return `Write your text after /${name}.`;
    return command.run(known, text);
  }

  bot?.on("message:text", async ({ chat, message, me, api }) => {
    // A group would show one person's memory to others.
    if (chat.type !== "private") return;
    const [, name = "", addressee, text = ""] = /^\/(\w+)(?:@(\w+))?\s*([\s\S]*)$/.exec(message.text) ?? [];
    if (addressee && addressee.toLowerCase() !== me.username.toLowerCase()) return;
    const reply = () =>
      answer(chat.id, name, text.trim()).catch((failure: unknown) =>
        failure instanceof Refusal ? failure.message : "That did not work. Please try again.",
      );
    const send = (words: string) => write(chat.id, words).catch(logUnanswered);
    // The next message waits for this one, whoever wrote it. So only what would be lost with the service holds it up.
    if (!commands.get(name)?.isSlow) return void send(await reply());
    void api.sendChatAction(chat.id, "typing").catch(() => {});
    void questions.run(String(chat.id), reply).then(send);
  });
  // Silence would look as if a voice message or a picture's caption had been kept.
  bot?.on("message:file", ({ chat }) => {
    if (chat.type === "private") void write(chat.id, ONLY_TEXT).catch(logUnanswered);
  });
  bot?.on("my_chat_member", ({ chat, myChatMember }) => {
    if (myChatMember.new_chat_member.status === "kicked") dropChat.run(chat.id);
  });
  // Failures can hold the address with the token, so only their kind is logged.
  const describe = (failure: unknown) =>
    failure instanceof GrammyError ? `error ${failure.error_code}` : "no connection";
  const logUnanswered = (failure: unknown) =>
    log(`Telegram: a message could not be answered (${describe(failure)}).`);
  bot?.catch(({ error }) => logUnanswered(error));

  async function run(): Promise<void> {
    if (!bot || isClosed) return;
    try {
      await bot.init();
      await bot.api.setMyCommands(
        [...commands].map(([command, { description }]) => ({ command, description })),
      );
      isRunning = true;
      await bot.start({ allowed_updates: ["message", "my_chat_member"] });
    } catch (failure) {
      log(
        failure instanceof GrammyError && failure.error_code === 409
          ? "Telegram: another program uses this bot's token."
          : `Telegram: the bot could not start (${describe(failure)}).`,
      );
    }
    isRunning = false;
    if (!isClosed) restart = setTimeout(run, RESTART_MS).unref();
  }
  onClose(async () => {
    isClosed = true;
    clearTimeout(restart);
    await bot?.stop().catch(() => {});
  });

  const unavailable = () => refuse(409, "telegram_unavailable", "This service has no Telegram bot.");

  return {
    isOffered: bot !== undefined,
    findLink: (accountId: string): TelegramLink | undefined => toLink(byAccount.get(accountId)),

    /** A start link, which connects the private chat in which it is opened. */
    issueLink(accountId: string, scopes: readonly string[]) {
      if (!bot || !isRunning) throw unavailable();
      const { username } = bot.botInfo;
      const code = tokens.issue("telegram-link", { accountId, scopes }, { minutes: LINK_MINUTES, accountId });
      return { token: code, link: `https://t.me/${username}?start=${code}`, expires_in: LINK_MINUTES * 60 };
    },
    unlink: (accountId: string) => void drop.run(accountId),

    /** Fails where the account has no chat or Telegram refuses. */
    async send(accountId: string, text: string): Promise<void> {
      const known = toLink(byAccount.get(accountId));
      if (!known) throw refuse(409, "not_connected", "Telegram is not connected.");
      // What fell due while the service was off is sent before the bot has begun to listen.
      if (!bot) throw unavailable();
      await write(known.chatId, text).catch((failure) => {
        log(`Telegram: a notice was not delivered (${describe(failure)}).`);
        throw refuse(502, "telegram_failed", "Telegram did not take the message.");
      });
    },

    /** Call it before `start`. */
    handle: (name: string, command: TelegramCommand) => void commands.set(name, command),
    start: () => void run(),
  };
}
