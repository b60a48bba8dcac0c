/** For tests: a server of the Telegram bot's API on this computer, and the private chat of one user with the bot. */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect } from "vitest";

/** The bot's, as its operator has set it. */
export const TELEGRAM_TOKEN = "123456:a-token-of-the-operator";

/**
 * The template for each message that say sends, which replaces only chat and text. Every message
 * therefore carries the same message_id, and a test must not tell messages apart by it.
 */
export const MESSAGE = {
  message_id: 1,
  date: 0,
  from: { id: 42 },
  chat: { id: 4_200_000_000_042, type: "private" },
};

export async function startTelegram() {
  const sent: { chat_id: number; text: string }[] = [];
  const updates: object[] = [];
  const menu: string[] = [];
  let isBlocked = false;
  let refusal: object | undefined;
  // Does nothing until a poll is waiting, so push may call it at any time.
  let wake = () => {};
  function push(update: object): void {
    updates.push(update);
    wake();
  }
  const answers: Record<string, (body: never) => unknown> = {
    getMe: () => ({ id: 7, is_bot: true, first_name: "Notes", username: "my_notes_bot" }),
    setMyCommands: ({ commands }: { commands: { command: string }[] }) => {
      menu.push(...commands.map(({ command }) => command));
      return true;
    },
    getUpdates: async ({ offset = 0, timeout = 0 }: { offset?: number; timeout?: number }) => {
      // Updates are numbered by their place, from 1, and none is ever removed. With an offset of 3
      // the slice starts at index 2, which is update 3; offsets 0 and 1 both give the whole list.
      const waiting = () =>
        updates.map((update, at) => ({ update_id: at + 1, ...update })).slice(Math.max(offset - 1, 0));
      // A poll with a timeout is held until the next push, however long that takes. Only the
      // latest waiting poll can be woken, as wake keeps a single resolve.
      if (timeout > 0 && waiting().length === 0)
        await new Promise<void>((resolve) => {
          wake = resolve;
        });
      return waiting();
    },
    sendMessage: (message: { chat_id: number; text: string }) => {
      if (isBlocked || refusal) return undefined;
      sent.push(message);
      return {
        message_id: sent.length,
        date: 0,
        chat: { id: message.chat_id, type: "private" },
        text: message.text,
      };
    },
  };
  const server = createServer(async (request, response) => {
    const [, token, method = ""] = /^\/bot([^/]+)\/(\w+)/.exec(request.url ?? "") ?? [];
    const pieces: Buffer[] = [];
    for await (const piece of request) pieces.push(piece);
    const body = JSON.parse(Buffer.concat(pieces).toString() || "{}") as never;
    // A method without an entry above succeeds with true. An undefined result, from a wrong token
    // or a refused message, becomes the 403 below.
    const result = token === TELEGRAM_TOKEN ? await (answers[method] ?? (() => true))(body) : undefined;
    const failure = {
      ok: false,
      error_code: 403,
      description: "Forbidden: bot was blocked by the user",
      ...refusal,
    };
    // Any failed reply uses up the refusal, so refuseNext holds for one message, while block
    // lasts.
    if (result === undefined) refusal = undefined;
    response.writeHead(result === undefined ? 403 : 200, { "content-type": "application/json" });
    response.end(JSON.stringify(result === undefined ? failure : { ok: true, result }));
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  return {
    origin: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    sent,
    menu,
    block: () => {
      isBlocked = true;
    },
    refuseNext: (failure: object) => {
      refusal = failure;
    },
    /** Writes to the bot, and answers what it says. */
    async say(text: string, chat: object = MESSAGE.chat) {
      // Counted before the push, else a quick reply could be missed.
      const before = sent.length;
      push({ message: { ...MESSAGE, chat, text } });
      await expect.poll(() => sent.length).toBeGreaterThan(before);
      return sent.at(-1)?.text;
    },
    push,
    // A held poll would otherwise keep the server from closing.
    stop: () => server.close().closeAllConnections(),
  };
}
