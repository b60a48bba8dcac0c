/**
 * What a routine reads before its model is asked. Each kind has its fields and one entry in the table below, which the
 * compiler holds to the names that the editor knows.
 */
import {
  type DWP_DOCUMENT_SCHEMA,
  ROUTINE_INPUT_KINDS,
  type RoutineInputKind,
} from "#common/dwp/document.ts";
import { type HeldPassage, holdBackTricks, holdBackTricksIn } from "#common/knownTricks.ts";
import { asRecord, clampNumber, oneOf, trimText } from "#common/normalise.ts";
import { type Action, SEARCH_MODEL } from "../agents/actions.ts";
import { readPublicPage } from "../agents/publicPage.ts";
import { refuseCommand } from "../commands.ts";
import { VENDORS } from "../vendors/vendors.ts";
import type { Fetch } from "../wayOut.ts";

/** An entry of the document, with the fields that the editor offers. */
type Written = {
  readonly [Field in keyof (typeof DWP_DOCUMENT_SCHEMA)["properties"]["inputs"]["items"]["properties"]]?: unknown;
};

interface Fields {
  memory: { readonly query: string };
  search: { readonly query: string };
  web: { readonly url: string };
  rss: { readonly url: string };
  /** How far back the spending is read. */
  spending: { readonly days: number };
}

type InputOf<Kind extends RoutineInputKind> = {
  [K in Kind]: { readonly type: K; readonly maxItems: number } & Fields[K];
}[Kind];
export type RoutineInput = InputOf<RoutineInputKind>;

export interface InputReader {
  readonly signal: AbortSignal;
  /** Gets the known tricks that the text leaves out. */
  readonly heldBack: HeldPassage[];
  findAction(name: string): Action | undefined;
  /** May refuse a page before it is asked for. */
  admitPage?(url: URL): void;
  /** In place of the public web, for tests. */
  readonly fetchPage?: Fetch;
}

interface KindOfInput<Kind extends RoutineInputKind> {
  /** Undefined where the document leaves out what this kind needs. */
  parse(written: Written): Fields[Kind] | undefined;
  /** As the model gets it. */
  read(input: InputOf<Kind>, reader: InputReader): Promise<string>;
  /** Whom it contacts outside, as the user is told before the routine runs. */
  listHosts(input: InputOf<Kind>): string[];
}

const parseQuery = ({ query }: Written) => {
  const text = trimText(query, 500);
  return text ? { query: text } : undefined;
};
const parseUrl = ({ url }: Written) => {
  const text = trimText(url, 2_048);
  return text ? { url: text } : undefined;
};

function hostOf({ url }: { readonly url: string }): string[] {
  if (!URL.canParse(url) || !/^https?:/i.test(url))
    throw refuseCommand("ROUTINE_INVALID", `"${url}" is no address of a web page.`);
  return [new URL(url).host];
}

async function readPage(url: string, reader: InputReader, maxFeedEntries?: number): Promise<string> {
  const text = await readPublicPage(url, {
    signal: reader.signal,
    onRequest: (page) => reader.admitPage?.(page),
    ...(reader.fetchPage && { fetch: reader.fetchPage }),
    ...(maxFeedEntries && { maxFeedEntries }),
  });
  return `From ${url}:\n${holdBackTricks(text, reader.heldBack)}`;
}

const lookUpWith =
  (action: string) =>
  async (
    { query, maxItems }: { readonly query: string; readonly maxItems: number },
    { findAction, signal, heldBack }: InputReader,
  ): Promise<string> => {
    const lookUp = findAction(action);
    if (!lookUp) throw refuseCommand("INPUT_MISSING", `“${query}” can't be looked up here.`);
    const found = holdBackTricksIn(await lookUp.run({ query, maxItems }, signal), heldBack);
    return `About “${query}”:\n${JSON.stringify(found)}`;
  };

const KINDS: { readonly [Kind in RoutineInputKind]: KindOfInput<Kind> } = {
  memory: { parse: parseQuery, read: lookUpWith("read_context_memory"), listHosts: () => [] },
  search: {
    parse: parseQuery,
    read: lookUpWith("search_web"),
    listHosts: () => [new URL(VENDORS[SEARCH_MODEL.vendor].origin).host],
  },
  web: { parse: parseUrl, read: ({ url }, reader) => readPage(url, reader), listHosts: hostOf },
  rss: {
    parse: parseUrl,
    read: ({ url, maxItems }, reader) => readPage(url, reader, maxItems),
    listHosts: hostOf,
  },
  spending: {
    parse: ({ days }) => ({ days: Math.trunc(clampNumber(days ?? 7, 1, 365)) }),
    async read({ days }, { findAction, signal }) {
      const spending = findAction("read_spending");
      if (!spending)
        throw refuseCommand(
          "INPUT_MISSING",
          "Only your account knows what was spent. “Run at the service”, on the web app's page Routines, lets this routine run there.",
        );
      return `Spending:\n${JSON.stringify(await spending.run({ days }, signal))}`;
    },
    listHosts: () => [],
  },
};

function parseAs<Kind extends RoutineInputKind>(type: Kind, written: Written) {
  const fields = KINDS[type].parse(written);
  const maxItems = Math.trunc(clampNumber(written.max_items ?? 5, 1, 20));
  return fields && ({ type, ...fields, maxItems } as InputOf<Kind>);
}

/** Undefined for an entry of no known kind, or without what its kind needs. */
export function parseInput(value: unknown): RoutineInput | undefined {
  const written: Written = asRecord(value);
  const type = oneOf(written.type, ROUTINE_INPUT_KINDS, undefined);
  return type && parseAs(type, written);
}

export const readInput = <Kind extends RoutineInputKind>(
  input: InputOf<Kind>,
  reader: InputReader,
): Promise<string> => KINDS[input.type].read(input, reader);

export const listHostsOf = <Kind extends RoutineInputKind>(input: InputOf<Kind>): string[] =>
  KINDS[input.type].listHosts(input);
