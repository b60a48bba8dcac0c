/** What a guest with an account can send to hold up the others. Each attack goes on until it is told to end. */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { request } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";
import { deflateSync } from "node:zlib";
import { WebSocket } from "ws";
import { GPT_MINI } from "#node/vendors/testing/sampleModels.ts";

const MB = 1_024 * 1_024;

export interface Attacker {
  readonly origin: string;
  readonly cookie: string;
  /** An API key. */
  readonly key: string;
}

export type Attack = (attacker: Attacker, signal: AbortSignal) => Promise<void>;

async function post({ origin, cookie }: Attacker, path: string, body: string, headers: object = {}) {
  const reply = await fetch(`${origin}${path}`, {
    method: "POST",
    headers: { "content-type": "application/json", ...(path.startsWith("/api") && { cookie }), ...headers },
    body,
  });
  await reply.arrayBuffer();
}

/** A request that is refused as often as it likes: only its cost to others counts. */
const repeat =
  (path: string, body: string, atOnce = 1, headersOf = (_: Attacker): object => ({})): Attack =>
  async (attacker, signal) => {
    const loop = async () => {
      while (!signal.aborted) await post(attacker, path, body, headersOf(attacker));
    };
    await Promise.all(Array.from({ length: atOnce }, loop));
  };

const withKey = ({ key }: Attacker) => ({ authorization: `Bearer ${key}` });
const LINE =
  "  const address = settings.get('address') ?? `http://127.0.0.1`; // read again after a change\n";
const textOf = (length: number, line = LINE) => line.repeat(Math.ceil(length / line.length)).slice(0, length);
const question = (...contents: string[]) =>
  JSON.stringify({
    model: GPT_MINI,
    messages: contents.map((content, at) => ({ role: at % 2 === 0 ? "user" : "assistant", content })),
  });
const upload = (messages: object[]) =>
  JSON.stringify({ conversationId: randomUUID(), tool: "claude", blob: JSON.stringify({ messages }) });

/** Says that it brings 60 MB, sends most of them, and never ends. */
const leaveUploadsOpen: Attack = async ({ origin, cookie }, signal) => {
  const uploads = Array.from({ length: 40 }, () => {
    const sent = request(`${origin}/api/v1/sync/upload`, {
      method: "POST",
      headers: { cookie, "content-type": "application/json", "content-length": 60 * MB },
    });
    sent.on("error", () => {});
    for (let at = 0; at < 38; at++) sent.write(Buffer.alloc(MB, 32));
    return sent;
  });
  await new Promise((resolve) => signal.addEventListener("abort", resolve, { once: true }));
  for (const sent of uploads) sent.destroy();
};

/** As many small frames to a whiteboard of their own as the connections take. */
const floodWhiteboard: Attack = async ({ origin, cookie }, signal) => {
  const headers = { cookie, "content-type": "application/json" };
  const made = { method: "POST", headers, body: JSON.stringify({ title: "Flood" }) };
  const { id } = (await (await fetch(`${origin}/api/v1/whiteboards`, made)).json()) as { id: string };
  const flood = async () => {
    const socket = new WebSocket(`${origin.replace("http", "ws")}/ws/whiteboard/${id}`, {
      headers: { cookie, origin },
    });
    await once(socket, "open");
    while (!signal.aborted) {
      if (socket.bufferedAmount < MB / 4) for (let at = 0; at < 500; at++) socket.send("{}");
      await sleep(1);
    }
    socket.terminate();
  };
  await Promise.all(Array.from({ length: 5 }, flood));
};

/** A change of the window's whiteboard that names 157,000 documents. */
const nestDocuments: Attack = async (attacker, signal) => {
  const { origin, cookie } = attacker;
  const made = await fetch(`${origin}/api/v1/people/CREATE_WHITEBOARD`, {
    method: "POST",
    headers: { cookie, "content-type": "application/json" },
    body: JSON.stringify({ title: "Nested" }),
  });
  const { whiteboard } = (await made.json()) as { whiteboard: { id: string } };
  const count = 157_000;
  const head = [1, (count & 127) | 128, ((count >> 7) & 127) | 128, count >> 14, 7, 0];
  const update = Buffer.concat([
    Buffer.from(head),
    Buffer.alloc(5 * count, Buffer.from([0x89, 7, 0, 0, 120])),
    Buffer.from([0]),
  ]);
  const body = JSON.stringify({ boardId: whiteboard.id, updateBase64: update.toString("base64") });
  await repeat("/api/v1/people/SEND_WHITEBOARD_UPDATE", body)(attacker, signal);
};

/** Three versions of one field that have nothing in common, to be brought together. */
const mergeForever =
  (field: string, ...[first, before, next]: [unknown, unknown, unknown]): Attack =>
  async ({ origin, cookie }, signal) => {
    const headers = { cookie, "content-type": "application/json" };
    const made = { method: "POST", headers, body: JSON.stringify({ title: "Merge" }) };
    const { id } = (await (await fetch(`${origin}/api/v1/whiteboards`, made)).json()) as { id: string };
    const [object_id, type] = [randomUUID(), "note"];
    const change = (value: unknown, base?: object) =>
      JSON.stringify({
        type: "object_update",
        object_id,
        data: { id: object_id, type, [field]: value },
        base,
      });
    const merge = async () => {
      const socket = new WebSocket(`${origin.replace("http", "ws")}/ws/whiteboard/${id}`, {
        headers: { cookie, origin },
      });
      await once(socket, "open");
      while (!signal.aborted) {
        socket.send(change(first));
        socket.send(change(next, { [field]: before }));
        while (socket.bufferedAmount > 0) await sleep(1);
      }
      socket.terminate();
    };
    await Promise.all(Array.from({ length: 5 }, merge));
  };
const itemsOf = (letter: string) => Array<string>(250).fill(letter.repeat(200));

/** A list in the account's look that was changed here and elsewhere, and has nothing in common with either. */
const mergeLongSettings: Attack = async (attacker, signal) => {
  const look = (from: number, length: number) => ({
    appearance: { a: Array.from({ length }, (_, at) => from + at) },
  });
  const path = "/api/v1/account/preferences";
  await post(attacker, path, JSON.stringify(look(0, 1)));
  const body = JSON.stringify({ ...look(100_000, 45_000), base: look(200_000, 45_000) });
  await repeat(path, body)(attacker, signal);
};

/** Fills a project with the longest tasks, and looks at it again and again. */
const readLongTasks: Attack = async ({ origin, cookie }, signal) => {
  const ask = async (method: string, path: string, body?: object) => {
    const headers = { cookie, "content-type": "application/json" };
    const reply = await fetch(`${origin}/api${path}`, { method, headers, body: JSON.stringify(body) });
    return JSON.parse(await reply.text());
  };
  const { project } = await ask("POST", "/v1/projects", { title: "Long" });
  const [work, text] = ["/v1/work-management", textOf(50_000)];
  for (let at = 0; at < 500; at++) {
    const { item } = await ask("POST", `${work}/projects/${project.id}/items`, { title: `${at}` });
    const texts = { description: text, acceptance_criteria: text };
    await ask("PATCH", `${work}/items/${item.id}`, { revision: item.revision, ...texts });
  }
  while (!signal.aborted)
    for (const page of ["items?limit=500", "plan", "report"])
      await ask("GET", `${work}/projects/${project.id}/${page}`);
};

/** Drafts that call capabilities by names that none of many has. */
const callUnknownCapabilities: Attack = async (attacker, signal) => {
  for (let at = 0; at < 300; at++)
    await post(attacker, "/api/v1/playbooks", JSON.stringify({ name: `${at} ${textOf(70)}`, steps: [] }));
  const draft = (input: string) => JSON.stringify({ include_injection: true, input });
  const many = Array.from({ length: 1_000 }, (_, at) => `/capability ${at}`).join(" ");
  while (!signal.aborted)
    for (const input of [`/capability ${"a".repeat(19_900)}`, `Use ${many}`])
      await post(attacker, "/api/v1/orchestrate/estimate", draft(input));
};

const listLinks = (host: string, length: number) =>
  Array.from({ length }, (_, at) => `https://${host}/${at}`).join(" ");

const uploadTen = (one: object) =>
  JSON.stringify({
    conversations: Array.from({ length: 10 }, () => ({
      ...{ conversationId: randomUUID(), tool: "claude" },
      ...one,
    })),
  });

/** Each piece of the text stands at each place of each title. */
const searchFullStops: Attack = async (attacker, signal) => {
  for (let at = 0; at < 300; at++)
    await post(attacker, "/api/v1/sync/uploads", uploadTen({ title: textOf(500, "."), blob: "{}" }));
  const search = `${attacker.origin}/api/v1/sync/search?q=${textOf(1_000, ".")}`;
  while (!signal.aborted) await (await fetch(search, { headers: { cookie: attacker.cookie } })).text();
};

/** A small file with much to read: what it says is packed well. */
export function writePdf(words: number): string {
  const content = deflateSync(`BT /F1 12 Tf ${"(Geese fly south.) Tj ".repeat(words)}ET`);
  const head = `%PDF-1.7
1 0 obj <</Type/Catalog/Pages 2 0 R>> endobj
2 0 obj <</Type/Pages/Kids[3 0 R]/Count 1>> endobj
3 0 obj <</Type/Page/Parent 2 0 R/MediaBox[0 0 600 800]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>> endobj
5 0 obj <</Type/Font/Subtype/Type1/BaseFont/Helvetica>> endobj
4 0 obj <</Length ${content.length}/Filter/FlateDecode>> stream
`;
  const end = "\nendstream endobj\ntrailer <</Root 1 0 R>>";
  return Buffer.concat([Buffer.from(head), content, Buffer.from(end)]).toString("base64");
}

export const SLOW_PDFS: Attack = repeat(
  "/api/v1/sources",
  JSON.stringify({ type: "pdf", title: "Slow", scope: "user", pdf: writePdf(2_000_000) }),
  10,
);

export const ATTACKS: Readonly<Record<string, Attack>> = {
  "a 30 MB message to the gateway": repeat("/v1/chat/completions", question(textOf(30 * MB)), 2, withKey),
  "a 4 MB message to the gateway": repeat("/v1/chat/completions", question(textOf(4 * MB)), 2, withKey),
  "4 MB of accents and their letters to the gateway": repeat(
    "/v1/chat/completions",
    question(textOf(4 * MB, "e\u0301 ")),
    2,
    withKey,
  ),
  "2,000 messages with a password each to the gateway": repeat(
    "/v1/chat/completions",
    question(...Array.from({ length: 2_001 }, (_, at) => `password: xK3$a${at}b2`)),
    2,
    withKey,
  ),
  "a conversation of 60 MB": repeat(
    "/api/v1/sync/upload",
    upload([{ role: "user", content: textOf(50 * MB) }]),
  ),
  "40 uploads that never end": leaveUploadsOpen,
  "a PDF of 30 MB that is none": repeat(
    "/api/v1/sources",
    JSON.stringify({ type: "pdf", pdf: Buffer.alloc(30 * MB, "A").toString("base64") }),
  ),
  "a question with 24 MB of pictures": repeat(
    "/api/v1/orchestrate",
    JSON.stringify({
      prompt: "What is this?",
      mode: "single",
      session_id: randomUUID(),
      attachments: Array.from({ length: 5 }, (_, at) => ({
        name: `${at}.png`,
        type: "image/png",
        content_base64: `data:image/png;base64,${Buffer.alloc(4.8 * MB, at).toString("base64")}`,
      })),
    }),
  ),
  "a question without a blank or a full stop": repeat(
    "/api/v1/orchestrate",
    JSON.stringify({ prompt: "語".repeat(300_000), session_id: randomUUID() }),
  ),
  "thousands of tiny earlier messages": repeat(
    "/api/v1/orchestrate",
    JSON.stringify({
      prompt: "Hi",
      mode: "single",
      session_id: randomUUID(),
      context: Array(8_000).fill({ role: "user", content: "a1b2c3" }),
    }),
  ),
  "a second look at an answer full of links": repeat(
    "/api/v1/orchestrate",
    JSON.stringify({
      prompt: listLinks("a.test", 10_000),
      answer: listLinks("b.test", 10_000),
      mode: "single",
      verify_level: "full",
      session_id: randomUUID(),
    }),
  ),
  "capabilities that nobody has": callUnknownCapabilities,
  "a routine that is nested without end": repeat(
    "/api/v1/routines/import",
    JSON.stringify({ yaml: `x: ${"[".repeat(199_000)}` }),
  ),
  "500 tasks of 100 kB, and looks at their board and plan": readLongTasks,
  "3,000 titles of full stops, and searches for more of them": searchFullStops,
  "small frames to a whiteboard": floodWhiteboard,
  "three versions of a whiteboard's text": mergeForever(
    "text",
    textOf(190_000, "ab"),
    textOf(190_000, "ba"),
    textOf(190_000, "abb"),
  ),
  "three versions of a whiteboard's long list": mergeForever(
    "items",
    itemsOf("a"),
    itemsOf("b"),
    itemsOf("c"),
  ),
  "three versions of a long list in the settings": mergeLongSettings,
  "157,000 documents in a change of a whiteboard": nestDocuments,
};
