/**
 * How long somebody waits while the others keep the service busy: 200 signed-in clients, 40 open event streams, 20 people
 * on one whiteboard, and an import of 10,000 conversations; and then, while one guest sends whatever holds it up most.
 * An idle service is asked in turn with the busy one.
 */
import { randomBytes, randomUUID } from "node:crypto";
import { once } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import { WebSocket } from "ws";
import { type CloudService, startCloudService } from "#e2e/cloudService.ts";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { allow, median, type Row } from "./row.ts";
import { ATTACKS, type Attack, SLOW_PDFS, writePdf } from "./service/attacks.ts";
import { watchWaits } from "./service/waits.ts";

const PEOPLE = 20;
const CLIENTS_OF_PERSON = 10;
const STREAMS = 40;
/**
 * With 0 the whole measurement of a busy service is left out and the attacks alone are measured.
 */
const CONVERSATIONS = Number(process.env.CORVANE_BENCH_CONVERSATIONS ?? 10_000);
/** As many as the web app sends at once. */
const IMPORTED_AT_ONCE = 10;
/**
 * Added to the idle service's wait, so a limit of 1 means: no more than this much slower than an
 * idle service.
 */
const ALLOWED_MS = 100;
const ATTACK_MS = Number(process.env.CORVANE_BENCH_ATTACK_MS ?? 10_000);
/** An open page asks for something every few seconds. */
const PAGE_PAUSE_MS = 5_000;

/**
 * Stands in for what a real client would derive from a password. The service gets 64 hex digits as
 * the key, and a later login must send the same ones.
 */
const newProof = () => ({
  authKeyHex: randomBytes(32).toString("hex"),
  argon2Salt: randomBytes(16).toString("base64"),
});

/**
 * A small browser of one person: the cookie lives in this closure, so two clients of the same
 * account have sessions of their own.
 */
function createClient({ origin }: CloudService) {
  let cookie = "";
  return {
    cookie: () => cookie,
    async ask(method: string, path: string, body?: object) {
      const headers = { cookie, ...(body && { "content-type": "application/json" }) };
      const reply = await fetch(`${origin}/api${path}`, { method, headers, body: JSON.stringify(body) });
      const cookies = reply.headers.getSetCookie().map((line) => line.split(";")[0]);
      // Attributes such as Path are cut off above, and name=value is kept. A reply without cookies
      // leaves the session as it is; one with cookies replaces the whole header, not single names.
      if (cookies.length > 0) cookie = cookies.join("; ");
      // Read as text before the status is checked, so that the error can quote what the service
      // said.
      const text = await reply.text();
      if (!reply.ok) throw new Error(`${method} ${path}: ${text}`);
      return JSON.parse(text);
    },
  };
}
type Client = ReturnType<typeof createClient>;

const CONFIRMED = {
  isAdult: true,
  notSanctioned: true,
  agreedTerms: true,
  dataAck: true,
  voluntaryAck: true,
};

/**
 * Returns as many signed-in clients of one account as asked for. The first registers, and the
 * others log in one after another with the same key; with the default of 1 there are no others.
 */
export async function signUp(service: CloudService, email: string, clients = 1): Promise<Client[]> {
  const [proof, first] = [newProof(), createClient(service)];
  await first.ask("POST", "/api/tester/signup", { email, legalName: "Somebody", ...CONFIRMED });
  await first.ask("POST", "/v1/auth/register", { email, ...proof });
  const others = Array.from({ length: clients - 1 }, () => createClient(service));
  for (const other of others)
    await other.ask("POST", "/v1/auth/login", { email, authKeyHex: proof.authKeyHex });
  return [first, ...others];
}

const PARAGRAPH = "The survey gives joists of 75 by 250 at 400 centres, which is enough for a reading room. ";
/**
 * Five questions of 2 paragraphs and five answers of 20 make 110 paragraphs of 89 characters, so a
 * conversation has nearly 10 kB. The numbers in front make each text different.
 */
const writeConversation = (at: number) => {
  const messages = Array.from({ length: 10 }, (_, turn) => ({
    role: turn % 2 === 0 ? "user" : "assistant",
    content: `${at} ${turn} ${PARAGRAPH.repeat(turn % 2 === 0 ? 2 : 20)}`,
  }));
  return { conversationId: `import-${at}`, tool: "claude", blob: JSON.stringify({ messages }) };
};

/**
 * Sends ten uploads, waits for the slowest of them and then sends the next ten. A count that is no
 * multiple of ten is rounded up: 25 conversations become 30. One refused upload ends the import
 * with an error.
 */
async function runImport(client: Client): Promise<void> {
  for (let done = 0; done < CONVERSATIONS; done += IMPORTED_AT_ONCE)
    await Promise.all(
      Array.from({ length: IMPORTED_AT_ONCE }, (_, at) =>
        client.ask("POST", "/v1/sync/upload", writeConversation(done + at)),
      ),
    );
}

/** Everybody moves the cursor ten times a second and writes a word each second. */
async function joinBoard(service: CloudService, id: string, client: Client, signal: AbortSignal) {
  // Replacing "http" also turns https into wss. A socket outside a browser sends neither cookie
  // nor origin by itself, so both are given here.
  const socket = new WebSocket(`${service.origin.replace("http", "ws")}/ws/whiteboard/${id}`, {
    headers: { cookie: client.cookie(), origin: service.origin },
  });
  await once(socket, "open");
  // One block for the whole visit: each write changes this object instead of adding another, so
  // the board does not grow with time.
  const block = randomUUID();
  const send = (frame: object) => socket.send(JSON.stringify(frame));
  for (let tick = 0; !signal.aborted; tick++) {
    send({ type: "cursor", x: tick % 900, y: 40 });
    // A tick lasts about 100 ms, so every tenth one falls about a second after the last. The tick
    // in the text makes each write a real change.
    if (tick % 10 === 0) {
      const data = { id: block, type: "note", content: `${PARAGRAPH}${tick}`, x: 10, y: 10 };
      send({ type: "object_update", object_id: block, data });
    }
    await sleep(100);
  }
  socket.close();
}

async function openPage(client: Client, signal: AbortSignal): Promise<void> {
  // A random start within the first 5 seconds spreads the pages out. Otherwise 190 of them would
  // ask at the same moment and then stay in step.
  await sleep(Math.random() * PAGE_PAUSE_MS);
  // The signal is looked at between rounds, so a page may take one more pause of 5 seconds to end.
  while (!signal.aborted) {
    await client.ask("GET", "/v1/notifications/unread-count");
    await client.ask("GET", "/v1/sync/search?limit=50");
    await sleep(PAGE_PAUSE_MS);
  }
}

/**
 * The nearest rank without interpolation: of 5 times, part 0.5 gives rank 3, the middle one, and
 * part 1 the longest. With no times at all the result is NaN.
 */
const percentile = (times: readonly number[], part: number) =>
  times.toSorted((a, b) => a - b)[Math.ceil(times.length * part) - 1] ?? Number.NaN;

/**
 * Plain data for watchWaits. The cookie is read once, here, so the client must have signed in
 * before.
 */
const questionFor = ({ origin, pid }: CloudService, client: Client) => ({
  pid,
  url: `${origin}/api/v1/sync/search?limit=50`,
  cookie: client.cookie(),
});

/**
 * Answers with two lists of waits in milliseconds, those at the attacked service first and those
 * at the idle one second. measureAttack relies on that order.
 */
type Watch = (
  attacked: CloudService,
  idle: CloudService,
  asking: Client,
  aside: Client,
) => Promise<number[][]>;

/**
 * Lets the questions run for as long as an attack is watched; stopping them yields the waits of
 * both services.
 */
async function watchPage(attacked: CloudService, idle: CloudService, asking: Client, aside: Client) {
  const stopWatching = watchWaits([questionFor(attacked, asking), questionFor(idle, aside)]);
  await sleep(ATTACK_MS);
  return stopWatching();
}

/** What somebody usually waits for the text of a PDF of one page. A busy machine slows its thread now and then. */
async function watchPdfs(_attacked: CloudService, _idle: CloudService, ...clients: [Client, Client]) {
  const waits: [number[], number[]] = [[], []];
  const source = { type: "pdf", title: "One page", scope: "user", pdf: writePdf(10) };
  // Gives the attack a quarter of its time to build up, 2.5 seconds by default, before the first
  // PDF is timed.
  await sleep(ATTACK_MS / 4);
  // The two services take turns within a round, so a slow moment of the machine can hit either of
  // them. Index 0 is the attacked one and index 1 the idle one.
  for (let round = 0; round < 5; round++)
    for (const [at, client] of clients.entries()) {
      const started = performance.now();
      await client.ask("POST", "/v1/sources", source);
      waits[at]?.push(performance.now() - started);
    }
  // measureAttack takes the longest of each list. A list that holds nothing but the median makes
  // that the usual wait.
  return waits.map((times) => [median(times)]);
}

async function measureAttack(what: string, attack: Attack, watch: Watch = watchPage): Promise<Row> {
  const vendors = await startTestVendors();
  const settings = { CORVANE_VENDOR_KEY_OPENAI: TEST_KEY, CORVANE_VENDOR_URL_OPENAI: vendors.origins.openai };
  // Each attack gets two new services, so that what one attack leaves behind cannot slow the
  // measurement of the next. The attacked one alone can reach a vendor.
  const [attacked, idle] = [await startCloudService(settings), await startCloudService()];
  try {
    // The guest and the person who waits have separate accounts at the same service. The same
    // email address can be used at the idle one, since that is a service of its own.
    const [[asking], [guest], [aside]] = [
      await signUp(attacked, "asking@example.org"),
      await signUp(attacked, "guest@example.org"),
      await signUp(idle, "asking@example.org"),
    ];
    if (!asking || !guest || !aside) throw new Error("Nobody could sign up.");
    const { key } = await guest.ask("POST", "/v1/api-keys", {});
    const end = new AbortController();
    // A failed or aborted request of the attacker must not end the benchmark. With the rejection
    // caught here, awaiting the attack below cannot throw either.
    const attacking = attack({ origin: attacked.origin, cookie: guest.cookie(), key }, end.signal).catch(
      () => {},
    );
    const [ours = [], plain = []] = await watch(attacked, idle, asking, aside);
    end.abort();
    // The attack has to be over before the services are ended.
    await attacking;
    // Part 1 is the longest wait. With 20 ms at the idle service and an allowance of 100, plain is
    // 120; a wait of 90 ms then gives a ratio of 0.75 and stays within the limit.
    const [ourWait, plainWait] = [percentile(ours, 1), percentile(plain, 1) + allow(ALLOWED_MS)];
    return {
      what: `a guest sends ${what}: the longest wait of somebody else`,
      ours: ourWait,
      plain: plainWait,
      ratio: ourWait / plainWait,
      limit: 1,
      unit: "ms",
    };
  } finally {
    await Promise.all([attacked.end(), idle.end(), vendors.stop()]);
  }
}

async function measureAttacks(): Promise<Row[]> {
  const rows: Row[] = [];
  // One at a time, as attacks running side by side would slow each other's services.
  for (const [what, attack] of Object.entries(ATTACKS)) rows.push(await measureAttack(what, attack));
  rows.push(await measureAttack("ten slow PDFs at once, and others one each", SLOW_PDFS, watchPdfs));
  return rows;
}

export const run = async (): Promise<Row[]> => [
  ...(CONVERSATIONS > 0 ? await measureWork() : []),
  ...(await measureAttacks()),
];

async function measureWork(): Promise<Row[]> {
  const [busy, idle] = [await startCloudService(), await startCloudService()];
  const end = new AbortController();
  try {
    const people: Client[][] = [];
    // One person fewer than PEOPLE: 19 with ten clients each make the load of 190 clients. The
    // person whose waits are measured signs up separately below.
    for (let person = 0; person < PEOPLE - 1; person++)
      people.push(await signUp(busy, `person-${person}@example.org`, CLIENTS_OF_PERSON));
    const [[asking], [aside]] = [
      await signUp(busy, "asking@example.org"),
      await signUp(idle, "asking@example.org"),
    ];
    // The empty default keeps the destructuring from throwing when there is nobody; the check
    // below then reports it.
    const [[owner] = []] = people;
    if (!owner || !asking || !aside) throw new Error("Nobody could sign up.");
    const clients = people.flat();
    const board = await owner.ask("POST", "/v1/whiteboards", { title: "Opening day" });
    // The owner is already on the board and is skipped. Each of the others gets an invitation of
    // their own, whose reply is sent on as the body of the join.
    for (const [first] of people.slice(1))
      await first?.ask(
        "POST",
        "/v1/whiteboards/join",
        await owner.ask("POST", `/v1/whiteboards/${board.id}/invite`, {}),
      );

    // Everything here starts at once and runs until the signal. The first clients of 19 people and
    // a second one of the owner make 20 on the board.
    const work = [
      ...clients.map((client) => openPage(client, end.signal)),
      ...[...people.map(([first]) => first), people[0]?.[1]].map(
        (client) => client && joinBoard(busy, board.id, client, end.signal),
      ),
      ...clients.slice(0, STREAMS).map(async (client) => {
        const headers = { cookie: client.cookie() };
        const url = `${busy.origin}/api/v1/notifications/stream`;
        // The signal also cuts a stream that is being read, so these tasks usually end with a
        // rejection. The empty loop below just drains the events.
        const { body } = await fetch(url, { headers, signal: end.signal });
        for await (const _ of body ?? []);
      }),
    ];
    // By then everybody is connected.
    await sleep(2 * PAGE_PAUSE_MS);
    const stopWatching = watchWaits([questionFor(busy, asking), questionFor(idle, aside)]);
    // The watch lasts exactly as long as this import, which the last person's first client sends
    // while the other work goes on.
    await runImport(people.at(-1)?.[0] ?? owner);
    const [ours = [], plain = []] = await stopWatching();
    end.abort();
    // Settled rather than all, as aborted streams reject. A page or a socket that failed on the
    // way does not end the measurement either.
    await Promise.allSettled(work);

    const allowed = allow(ALLOWED_MS);
    // Takes one percentile from both lists, so the three rows below describe the same run.
    const compareWaits = (what: string, part: number): Row => {
      const [ourWait, plainWait] = [percentile(ours, part), percentile(plain, part) + allowed];
      return { what, ours: ourWait, plain: plainWait, ratio: ourWait / plainWait, limit: 1, unit: "ms" };
    };
    const beside = `(plain: an idle service's and ${ALLOWED_MS} ms)`;
    return [
      compareWaits(`a busy service: the usual wait ${beside}`, 0.5),
      compareWaits(`a busy service: 1 wait in 1,000 is longer ${beside}`, 0.999),
      compareWaits(`a busy service: the longest wait ${beside}`, 1),
    ];
  } finally {
    // For the way out after an error, when the work may still be running. A second abort does
    // nothing.
    end.abort();
    await Promise.all([busy.end(), idle.end()]);
  }
}
