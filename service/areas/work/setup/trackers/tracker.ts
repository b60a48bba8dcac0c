/** What the issue trackers have in common: their form, how they are asked, and how their pages are read. */
import { setTimeout as sleep } from "node:timers/promises";
import { z } from "zod";
import { fetchKnown } from "#node/wayOut.ts";
import { refuse } from "../../../../errors.ts";

export interface TrackerIssue {
  /** Stays the same when the issue is moved or renamed. */
  readonly id: string;
  readonly title: string;
  readonly text?: string | null | undefined;
  readonly url: string;
  readonly labels: readonly string[];
  readonly people: readonly string[];
  readonly milestone?: string | undefined;
  /** Begins with the day, as in "2031-03-10". */
  readonly due?: string | null | undefined;
}

export interface TrackerAccess<Settings> {
  /** The address that the operator named for the token, without a slash at its end. */
  readonly site: string;
  readonly token: string;
  readonly settings: Settings;
  /** Another address for Atlassian's API, for tests. */
  readonly atlassianOrigin?: string | undefined;
}

export interface Tracker<Settings extends Record<string, string> = Record<string, string>> {
  readonly id: string;
  readonly label: string;
  /** Where a token belongs whose setting names no site. */
  readonly defaultSite?: string;
  /** What the connection's form asks for. A `base_url` must be the site of the token. */
  readonly settings: z.ZodType<Settings>;
  listOpenIssues(access: TrackerAccess<Settings>): Promise<TrackerIssue[]>;
}

/** One segment of a path, so that a setting cannot lead the token to another endpoint. */
export const pathSegment = (label: string) =>
  z
    .string(`${label} is missing.`)
    .trim()
    .regex(/^(?!\.+$)[\w.-]{1,100}$/, `${label} may hold letters, digits, dots, hyphens and _ only.`);

/** People know a vendor's site by the address of its pages. Its API has another one. */
const API_SITES: readonly [pages: RegExp, api: string][] = [
  [/^https:\/\/github\.com$/, "https://api.github.com"],
  [/^https:\/\/app\.plane\.so$/, "https://api.plane.so"],
  [/^https:\/\/([\w-]+\.)?monday\.com$/, "https://api.monday.com"],
];

export function normaliseSite(address: string): string {
  const { origin, pathname } = new URL(address);
  return API_SITES.find(([pages]) => pages.test(origin))?.[1] ?? origin + pathname.replace(/(?<!\/)\/+$/, "");
}
export const siteAddress = z
  .string("The site address is missing.")
  .trim()
  .regex(/^https?:\/\/[^\s/?#@]+(\/[^\s?#]*)?$/i, "The site address must begin with https://")
  .refine((address) => URL.canParse(address), "The site address can't be read.")
  .transform(normaliseSite);

const PAGE_LIMIT = 100;
export const PAGE_SIZE = 100;
const TIMEOUT_MS = 20_000;
/** The browser waits for an import, which therefore waits for the tracker no longer than this in all. */
const PATIENCE_S = 60;
const USUAL_WAIT_S = 5;

const fail = (message: string) => refuse(502, "tracker_failed", message);

/** Of a refusal because of too many requests: how many seconds the tracker wants to be left alone. */
function readWait({ headers, status }: Response): number | undefined {
  const [after, reset] = [headers.get("retry-after"), headers.get("x-ratelimit-reset")];
  // GitHub refuses so for an hour, and names no pause.
  const isUsedUp = headers.get("x-ratelimit-remaining") === "0";
  if (status !== 429 && !(status === 403 && (after || isUsedUp))) return undefined;
  if (after) return Number.isNaN(Number(after)) ? (Date.parse(after) - Date.now()) / 1_000 : Number(after);
  return reset ? Number(reset) - Date.now() / 1_000 : USUAL_WAIT_S;
}

export type TrackerClient = ReturnType<typeof createTrackerClient>;

/** The requests of one import. */
export function createTrackerClient(label: string, headers: Record<string, string>) {
  let patience = PATIENCE_S;
  const unknown = `${label} does not know what the connection names, or the token may not read it.`;
  const reasons = new Map([
    [301, `What ${label} was asked for has moved. Add a connection with its new name.`],
    [401, `${label} does not accept the access token.`],
    [403, `${label} refused the request. The token may lack the right.`],
    [400, unknown],
    [404, unknown],
  ]);

  async function wait(seconds: number): Promise<void> {
    if (!(seconds <= patience))
      throw fail(
        `${label} takes no more requests for now. Import again in ${Math.ceil(seconds / 60) || 1} minutes.`,
      );
    patience -= Math.max(seconds, 1);
    await sleep(Math.max(seconds, 0) * 1_000);
  }

  /** Sends the token to `url` only, whose site the operator has named: no redirect is followed. A `body` makes it a POST. */
  async function request(url: string, body?: object): Promise<Response> {
    const reply = await fetchKnown(url, {
      method: body ? "POST" : "GET",
      headers: {
        accept: "application/json",
        ...headers,
        ...(body && { "content-type": "application/json" }),
      },
      body: body && JSON.stringify(body),
      redirect: "manual",
      signal: AbortSignal.timeout(TIMEOUT_MS),
    }).catch(() => {
      throw fail(`${label} could not be reached.`);
    });
    const seconds = readWait(reply);
    if (seconds === undefined) return reply;
    await reply.body?.cancel();
    await wait(seconds);
    return request(url, body);
  }

  async function read<Schema extends z.ZodType>(reply: Response, schema: Schema): Promise<z.output<Schema>> {
    const { data, success } = schema.safeParse(await reply.json().catch(() => undefined));
    if (!reply.ok) throw fail(reasons.get(reply.status) ?? `${label} answered with status ${reply.status}.`);
    if (!success) throw fail(`${label}'s answer could not be read.`);
    return data;
  }

  return {
    wait,
    fail,
    request,
    read,
    ask: async <Schema extends z.ZodType>(url: string, schema: Schema, body?: object) =>
      read(await request(url, body), schema),

    /** `next` stands for the following page, in the tracker's own way. */
    async readPages<Entry, Next>(
      readPage: (next: Next | undefined) => Promise<{ entries: readonly Entry[]; next: Next | undefined }>,
    ): Promise<Entry[]> {
      const all: Entry[] = [];
      let next: Next | undefined;
      for (let page = 0; page < PAGE_LIMIT; page++) {
        const found = await readPage(next);
        all.push(...found.entries);
        next = found.next;
        if (next === undefined || found.entries.length === 0) return all;
      }
      throw fail(
        `${label} has more than ${PAGE_LIMIT * PAGE_SIZE} open issues there, which is too many to import.`,
      );
    },
  };
}

export const basicAuthorization = (user: string, password: string): string =>
  `Basic ${Buffer.from(`${user}:${password}`).toString("base64")}`;
