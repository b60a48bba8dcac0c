/** The way of a desktop's runtime to teams, rooms and whiteboards: one endpoint for each of their commands. */
import { type Context, Hono } from "hono";
import type { Listener } from "../../commands.ts";
import { bodyOf, type CreateFamily, type SignedIn } from "../family.ts";

const HEARTBEAT_MS = 15_000;
/** A reader that has stopped reading is let go before its events fill the memory. */
const UNREAD_CAP = 64 * 1024 * 1024;

/** One JSON event on each line for as long as `isWelcome`; empty lines show that the connection lives. */
function streamEvents(subscribe: (listener: Listener) => void, isWelcome: () => boolean): Response {
  const onClose: (() => void)[] = [];
  let isOpen = true;
  let lines: ReadableStreamDefaultController<Uint8Array>;

  function leave(): void {
    isOpen = false;
    for (const listener of onClose.splice(0)) listener();
  }
  function end(): void {
    if (isOpen) lines.close();
    leave();
  }
  function write(line: string): void {
    if (isOpen && isWelcome() && (lines.desiredSize ?? 0) > 0) lines.enqueue(Buffer.from(`${line}\n`));
    else end();
  }

  const stream = new ReadableStream<Uint8Array>(
    {
      start(controller) {
        lines = controller;
      },
      cancel: leave,
    },
    new ByteLengthQueuingStrategy({ highWaterMark: UNREAD_CAP }),
  );
  write("");
  subscribe({
    send: (event) => write(JSON.stringify(event)),
    onClose: (listener) => (isOpen ? void onClose.push(listener) : listener()),
    end,
  });
  if (isOpen) {
    const heartbeat = setInterval(write, HEARTBEAT_MS, "").unref();
    onClose.push(() => clearInterval(heartbeat));
  }
  return new Response(stream, { headers: { "content-type": "application/x-ndjson" } });
}

const callerOf = (c: Context<SignedIn>) => ({ accountId: c.var.account.id, deviceId: c.var.session.id });

const createPeopleRoutes: CreateFamily = ({ people, sessions }) => {
  const signedIn = new Hono<SignedIn>();
  for (const [name, command] of Object.entries(people.commands))
    signedIn.post(`/v1/people/${name}`, async (c) => c.json(command(await bodyOf(c), callerOf(c))));
  for (const [name, subscribe] of Object.entries(people.subscriptions))
    signedIn.post(`/v1/people/${name}`, async (c) => {
      const args = await bodyOf(c);
      return streamEvents(
        (listener) => subscribe(args, callerOf(c), listener),
        () => sessions.isOpen(c.var.session.id),
      );
    });
  return { signedIn, exportOf: ({ id }) => people.exportOf(id) };
};
export default createPeopleRoutes;
