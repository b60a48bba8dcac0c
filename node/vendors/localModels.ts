/**
 * The models of the Ollama server on this computer. They come and go while a program runs, so it makes one of these and
 * asks anew. Models that the server only passes on to a cloud are left out.
 */
import { asRecord, capList, cutText, isRecord } from "#common/normalise.ts";
import { PICTURE_TOKENS } from "#common/usage.ts";
import { type Fetch, fetchKnown } from "../wayOut.ts";
import { type ListedModel, VENDORS, type VendorConnection } from "./vendors.ts";

const FRESH_MS = 5_000;
/** Who has none may be starting one, to ask again at once. */
const FRESH_WITHOUT_MS = 1_000;
/** The server answers these at once, also while a model is at work. */
const PATIENCE_MS = 1_000;
const MAX_MODELS = 100;
const CLOUD_NAME = /[:-]cloud$/;
const CAPABILITIES = [
  ["vision", "pictures"],
  ["thinking", "reasoning"],
  ["tools", "tools"],
] as const;

interface Server {
  /** Undefined for the usual address. */
  readonly origin?: string | undefined;
  readonly fetch?: Fetch | undefined;
}

async function call(
  { origin = VENDORS.ollama.origin, fetch: send = fetchKnown }: Server,
  path: string,
  body?: object,
) {
  const response = await send(`${origin}${path}`, {
    ...(body && { method: "POST", body: JSON.stringify(body) }),
    headers: { "content-type": "application/json" },
    redirect: "error",
    signal: AbortSignal.timeout(PATIENCE_MS),
  });
  if (!response.ok) throw new Error(`Ollama answered ${path} with status ${response.status}.`);
  return asRecord(await response.json());
}

/** Undefined for a model that is not for chats, or that answers elsewhere. */
async function describe(server: Server, modelId: string): Promise<ListedModel | undefined> {
  const { capabilities, model_info, remote_host, remote_model } = await call(server, "/api/show", {
    model: modelId,
  });
  const able = Array.isArray(capabilities) ? capabilities : [];
  if (remote_host || remote_model || !able.includes("completion")) return undefined;
  const info = asRecord(model_info);
  const contextWindow = info[`${info["general.architecture"]}.context_length`];
  return {
    modelId,
    capabilities: [
      "temperature",
      "topP",
      ...CAPABILITIES.flatMap(([name, capability]) => (able.includes(name) ? [capability] : [])),
    ],
    ...(typeof contextWindow === "number" && contextWindow > 0 && { contextWindow }),
  };
}

export type LocalModels = ReturnType<typeof createLocalModels>;

export function createLocalModels(server: Server = {}) {
  let known: readonly ListedModel[] = [];
  let knownAt = Number.NEGATIVE_INFINITY;
  let refreshing: Promise<readonly ListedModel[]> | undefined;
  /** By the digest of a model's files, which changes with them. */
  const described = new Map<string, ListedModel | undefined>();

  async function readModels(): Promise<ListedModel[]> {
    const { models } = await call(server, "/api/tags");
    const local = capList(models, MAX_MODELS, (model) => {
      const { name, digest, remote_host, remote_model } = asRecord(model);
      const modelId = cutText(name, 200);
      return modelId === "" || remote_host || remote_model || CLOUD_NAME.test(modelId)
        ? undefined
        : { modelId, key: `${modelId} ${digest}` };
    }).filter(isRecord) as { modelId: string; key: string }[];
    await Promise.all(
      local.map(async ({ modelId, key }) => {
        if (described.has(key)) return;
        // One that can't be described now, such as with a file missing, hides no other. The next refresh asks again.
        const model = await describe(server, modelId).catch(() => "failed" as const);
        if (model !== "failed") described.set(key, model);
      }),
    );
    return local.flatMap(({ key }) => described.get(key) ?? []);
  }

  return {
    /** Those of the last refresh. */
    list: (): readonly ListedModel[] => known,

    /** The server as a vendor that needs no key; undefined while it has no model. */
    connection: (): VendorConnection | undefined =>
      known.length > 0 ? { vendor: "ollama", credential: "", models: known } : undefined,

    /** Empty while no server runs. One that takes long keeps its models: it is there, on a busy computer. Never fails. */
    refresh(): Promise<readonly ListedModel[]> {
      if (performance.now() - knownAt < (known.length > 0 ? FRESH_MS : FRESH_WITHOUT_MS))
        return Promise.resolve(known);
      if (refreshing) return refreshing;
      const asked = readModels()
        .catch((failure: Error) => (failure.name === "TimeoutError" ? known : []))
        .then((models) => {
          // What was asked before `forget` is out of date.
          if (refreshing !== asked) return models;
          known = models;
          knownAt = performance.now();
          refreshing = undefined;
          return models;
        });
      refreshing = asked;
      return asked;
    },

    /** Makes the next refresh ask anew, also right after the last one. */
    forget(): void {
      known = [];
      knownAt = Number.NEGATIVE_INFINITY;
      refreshing = undefined;
    },
  };
}

const CONTEXT_STEPS = [8_192, 16_384, 24_576, 32_768, 65_536, 131_072, 262_144];
/**
 * Of UTF-8. English has some four for a token and code has fewer; a Chinese, Japanese or Indian sign takes three, and is
 * mostly a token of its own.
 */
const BYTES_PER_TOKEN = 3;
const ANSWER_TOKENS = 4_096;
const THOUGHT_TOKENS = 12_288;

/** Of a question with everything that goes along. */
export interface SentSize {
  readonly bytes: number;
  readonly pictures: number;
}

/** Whether a text alone can be longer than all that the model reads. */
export const mayBeTooLong = (text: string, contextWindow = Number.POSITIVE_INFINITY): boolean =>
  Buffer.byteLength(text) / BYTES_PER_TOKEN > contextWindow;

/**
 * The context length to load a model with, for the question, the model's thoughts and its answer. A longer chat would
 * lose its oldest messages without a word. It grows in steps, as each new value makes the server load the model again.
 */
export function contextLengthFor(
  contextWindow = Number.POSITIVE_INFINITY,
  {
    bytes,
    pictures,
    maxTokens = ANSWER_TOKENS,
    thinks = false,
  }: SentSize & { maxTokens?: number | undefined; thinks?: boolean },
): number {
  const sent = Math.ceil(bytes / BYTES_PER_TOKEN) + pictures * PICTURE_TOKENS;
  const written = thinks ? Math.max(maxTokens, ANSWER_TOKENS) + THOUGHT_TOKENS : maxTokens;
  const needed = sent + written;
  return Math.min(CONTEXT_STEPS.find((step) => step >= needed) ?? needed, contextWindow);
}
