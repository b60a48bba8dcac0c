/**
 * The vendors' own lists of models, read with the user's key. Vendors retire models every few months, so what they list
 * decides what is offered; the application's list (`chatModels.ts`) gives the order. Each program makes one of these, and
 * adds what it knows to the connections that it hands on.
 */
import { createHash } from "node:crypto";
import { asRecord, cutText } from "#common/normalise.ts";
import { isLocalVendor, type VendorId } from "#common/vendors.ts";
import { type Fetch, fetchKnown } from "../wayOut.ts";
import { withoutRedirects } from "../withoutRedirects.ts";
import { FORMATS } from "./formats/formats.ts";
import { isForChats, readVersion } from "./modelNames.ts";
import { type ListedModel, VENDORS, type VendorConnection } from "./vendors.ts";

const FRESH_MS = 24 * 60 * 60_000;
/** A name that the vendor refuses and does not list may be that of a model that comes out today. */
const UNLISTED_MS = 10 * 60_000;
/** A list that a refusal has had read so recently is not read again because of a model that it names wrongly. */
const RECENT_MS = 60_000;
/** After a failure the vendor is left alone for as long. */
const PAUSE_MS = 5 * 60_000;
const PATIENCE_MS = 10_000;
const MAX_PAGES = 20;
const MAX_MODELS = 2_000;
/** Keys whose lists are kept. The oldest makes room. */
const MAX_KEYS = 500;

type Json = Record<string, unknown>;

/** Where the list does not stand beside the address for questions. */
const LIST_PATHS: Partial<Record<VendorId, string>> = {
  anthropic: "/v1/models?limit=1000",
  google: "/v1beta/models?pageSize=1000",
  cohere: "/v1/models?endpoint=chat&page_size=1000",
  deepseek: "/v1/models",
  perplexity: "/v1/models",
};

function answersChats(item: Json, modelId: string): boolean {
  const { supportedGenerationMethods: methods, type } = item;
  const { output_modalities: outputs } = asRecord(item.architecture);
  if (Array.isArray(methods) && !methods.includes("generateContent")) return false;
  if (Array.isArray(outputs) && !outputs.includes("text")) return false;
  if (asRecord(item.capabilities).completion_chat === false || item.supports_chat === false) return false;
  // Together names the kind of each model. Mistral says there whether it was trained further.
  const kinds = ["chat", "language", "model", "base", "fine-tuned"];
  if (typeof type === "string" && !kinds.includes(type)) return false;
  return isForChats(modelId);
}

/** OpenRouter tells the price of one token, and Together that of a million; 0 there where it has none to tell. */
function readPricing(value: unknown): ListedModel["pricing"] {
  const { prompt, completion, input, output } = asRecord(value);
  const [inputPerMillion, outputPerMillion] =
    prompt === undefined ? [Number(input), Number(output)] : [Number(prompt) * 1e6, Number(completion) * 1e6];
  const isTold = inputPerMillion >= 0 && outputPerMillion >= 0 && inputPerMillion + outputPerMillion > 0;
  return isTold ? { inputPerMillion, outputPerMillion } : undefined;
}

const nameOf = (value: unknown) => {
  const { id, name } = asRecord(value);
  return cutText(id ?? name, 200).replace(/^(?:models|perplexity)\//, "");
};

/** Mistral, Cohere, Fireworks and OpenRouter say it in four ways; undefined where a list does not. */
function readSight({
  architecture,
  capabilities,
  features,
  supports_image_input,
}: Json): boolean | undefined {
  const inputs = asRecord(architecture).input_modalities;
  const told = [asRecord(capabilities).vision, supports_image_input].find(
    (said) => typeof said === "boolean",
  );
  if (typeof told === "boolean") return told;
  if (Array.isArray(inputs)) return inputs.includes("image");
  return Array.isArray(features) ? features.includes("vision") : undefined;
}

function readItem(value: unknown): ListedModel | undefined {
  const item = asRecord(value);
  const modelId = nameOf(value);
  if (modelId === "" || !answersChats(item, modelId)) return undefined;
  const names = [item.display_name, item.displayName, item.id && item.name];
  const displayName = cutText(
    names.find((name) => typeof name === "string" && name !== ""),
    100,
  );
  const windows = [item.context_length, item.inputTokenLimit, item.max_context_length, item.context_window];
  const contextWindow = windows.find((size): size is number => typeof size === "number" && size > 0);
  const pricing = readPricing(item.pricing);
  const seesPictures = readSight(item);
  return {
    modelId,
    ...(displayName && displayName !== item.id && { displayName }),
    ...(contextWindow && { contextWindow }),
    ...(pricing && { pricing }),
    ...(seesPictures !== undefined && { seesPictures }),
  };
}

/** When the model came out, as most lists say in one way or another; 0 where they don't. */
function readAge(value: unknown): number {
  const { created, created_at } = asRecord(value);
  return typeof created === "number" ? created * 1_000 : Date.parse(String(created_at)) || 0;
}

/** The address of the page after this reply; undefined after the last one. */
function nextPage(address: URL, reply: Json): URL | undefined {
  const [name, cursor] = reply.nextPageToken
    ? ["pageToken", reply.nextPageToken]
    : reply.next_page_token
      ? ["page_token", reply.next_page_token]
      : ["after_id", reply.has_more === true && reply.last_id];
  if (typeof cursor !== "string" || cursor === "") return undefined;
  const next = new URL(address);
  next.searchParams.set(name, cursor);
  return next;
}

interface Options {
  /** Other addresses for the vendors, see `originsFromEnvironment`. */
  readonly origins?: Partial<Record<VendorId, string>> | undefined;
  readonly fetch?: Fetch | undefined;
  readonly now?: () => number;
}

/** Azure lists no models, but what its user has deployed. */
const hasList = ({ vendor }: VendorConnection) => vendor !== "azure" && !isLocalVendor(vendor);

/** Perplexity also passes questions on to other vendors, whose models it names "anthropic/…". Nobody has picked it for these. */
const isOthers = (modelId: string) => modelId.includes("/");

async function readList(
  { vendor, credential }: VendorConnection,
  { origins, fetch: send = fetchKnown }: Options,
) {
  const { origin, path, protocol } = VENDORS[vendor];
  const listPath = LIST_PATHS[vendor] ?? path.replace("/chat/completions", "/models");
  const signal = AbortSignal.timeout(PATIENCE_MS);
  const items: unknown[] = [];
  let address: URL | undefined = new URL(`${origins?.[vendor] ?? origin}${listPath}`);
  for (let page = 0; address && page < MAX_PAGES && items.length < MAX_MODELS; page++) {
    const response = await withoutRedirects(send)(address.href, {
      headers: FORMATS[protocol].headers(credential),
      signal,
    });
    if (!response.ok) throw new Error(`${vendor} answered with status ${response.status}.`);
    const reply: unknown = await response.json();
    // Together's list has nothing around it.
    const { data, models: named } = asRecord(reply);
    items.push(...([reply, data, named].find(Array.isArray) ?? []));
    address = nextPage(address, asRecord(reply));
  }
  // The newest first. Google and Cohere don't say when a model came out.
  return items
    .slice(0, MAX_MODELS)
    .sort(
      (one, other) => readAge(other) - readAge(one) || readVersion(nameOf(other)) - readVersion(nameOf(one)),
    )
    .flatMap((item) => readItem(item) ?? [])
    .filter(({ modelId }) => vendor !== "perplexity" || !isOthers(modelId));
}

interface Known {
  models?: readonly ListedModel[];
  /** When the vendor may be asked again. */
  dueAt: number;
  /** Because of a refusal. */
  readAgainAt?: number;
  reading?: Promise<void> | undefined;
  /** Names that the vendor has refused, and until when that counts. */
  readonly retired: Map<string, number>;
}

export function createModelLists(options: Options = {}) {
  const { now = Date.now } = options;
  /** By a hash of the key: accounts of one vendor reach different models, and some have their own. */
  const lists = new Map<string, Known>();

  function listOf({ vendor, credential }: VendorConnection): Known {
    const id = `${vendor}:${createHash("sha256").update(credential).digest("base64")}`;
    const list = lists.get(id) ?? { dueAt: 0, retired: new Map() };
    lists.delete(id);
    lists.set(id, list);
    for (const oldest of lists.keys()) {
      if (lists.size <= MAX_KEYS) break;
      lists.delete(oldest);
    }
    return list;
  }

  function read(connection: VendorConnection, list: Known): Promise<void> {
    list.reading ??= readList(connection, options)
      .then(
        (models) => {
          // A list without any chat model says nothing.
          if (models.length > 0) list.models = models;
          list.dueAt = now() + FRESH_MS;
        },
        () => {
          list.dueAt = now() + PAUSE_MS;
        },
      )
      .finally(() => {
        list.reading = undefined;
      });
    return list.reading;
  }

  function describe<Connection extends VendorConnection>(connection: Connection): Connection {
    if (!hasList(connection)) return connection;
    const { models, retired } = listOf(connection);
    for (const [modelId, until] of retired) if (until < now()) retired.delete(modelId);
    return {
      ...connection,
      ...(models && { models }),
      ...(retired.size > 0 && { retiredModels: [...retired.keys()] }),
    };
  }

  return {
    /** The connection with what is known of its models. */
    describe,

    /** Asks the vendors whose lists are older than a day. Never fails. */
    async refresh(connections: readonly VendorConnection[]): Promise<void> {
      const due = connections.filter(hasList).map((connection) => [connection, listOf(connection)] as const);
      await Promise.all(due.map(([connection, list]) => list.dueAt <= now() && read(connection, list)));
    },

    /**
     * The vendor has refused the model because of its name. Gives the connection with what it has now. Where the refusal may
     * be about something else, `isCertain` is false: then the model only counts as gone if the vendor no longer lists it.
     */
    async forgetModel<Connection extends VendorConnection>(
      connection: Connection,
      modelId: string,
      { isCertain = true } = {},
    ): Promise<Connection> {
      if (!hasList(connection)) return connection;
      const list = listOf(connection);
      const isListed = list.models?.some((listed) => listed.modelId === modelId) ?? true;
      if (isCertain) list.retired.set(modelId, now() + (isListed ? FRESH_MS : UNLISTED_MS));
      if (list.readAgainAt === undefined || now() - list.readAgainAt > RECENT_MS) {
        list.readAgainAt = now();
        await read(connection, list);
      }
      await list.reading;
      return describe(connection);
    },
  };
}
