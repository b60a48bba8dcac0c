/** Which known model's price stands in for that of a model that nobody has priced yet, as most are in a year. */
import { findProvider, type ModelInfo } from "@pydantic/genai-prices";
import type { VendorId } from "#common/vendors.ts";
import { listKnownNames } from "./chatModels.ts";
import { isForChats, readKind, readVersion } from "./modelNames.ts";

/** Whose tables are searched. A user's own name at Azure mostly stands for one of OpenAI's models. */
const TABLES: Partial<Record<VendorId, readonly string[]>> = {
  azure: ["openai", "azure"],
  xai: ["x-ai"],
  // Their models are other makers', and cost about the same everywhere.
  ...Object.fromEntries(
    ["together", "fireworks", "groq", "cerebras"].map((host) => [host, [host, "openrouter"]]),
  ),
};

interface Row {
  readonly model: ModelInfo;
  readonly words: ReadonlySet<string>;
  readonly isForChats: boolean;
}

const tables = new Map<VendorId, readonly Row[]>();

/** The best stand-ins first: what the application offers, then the newest. */
function readTable(vendor: VendorId): readonly Row[] {
  const owner = vendor === "azure" ? "openai" : vendor;
  const offered = listKnownNames(owner);
  const rankOf = (id: string) => {
    const rank = offered.findIndex((name) => name.endsWith(id));
    return rank < 0 ? offered.length : rank;
  };
  return (TABLES[vendor] ?? [vendor]).flatMap((providerId) =>
    (findProvider({ providerId })?.models ?? [])
      .filter(({ prices }) => Array.isArray(prices) || Object.values(prices).some(Boolean))
      .sort((a, b) => rankOf(a.id) - rankOf(b.id) || readVersion(b.id) - readVersion(a.id))
      .map((model) => ({ model, words: new Set(readKind(model.id)), isForChats: isForChats(model.id) })),
  );
}

/** More than any name has words: a model that makes vectors costs a tenth of one that answers. */
const OTHER_WORK = 100;
/** What thinks longest under its family's name costs some ten times as much as the rest of the family. */
const DEAREST = "pro";

const MOST_KEPT = 5_000;
/** By vendor and kind: hundreds of names have a few dozen kinds. */
const nearest = new Map<string, ModelInfo | undefined>();

function findNearest(vendor: VendorId, kind: readonly string[], isChat: boolean): ModelInfo | undefined {
  const rows = tables.get(vendor) ?? readTable(vendor);
  tables.set(vendor, rows);
  let found: ModelInfo | undefined;
  let most = Number.NEGATIVE_INFINITY;
  for (const row of rows) {
    const words = kind.filter((word) => row.words.has(word));
    const shared = words.length + Number(words.length > 1 && words.includes(DEAREST));
    const likeness = row.isForChats === isChat ? shared : shared - OTHER_WORK;
    if (likeness > most) [found, most] = [row.model, likeness];
  }
  return found;
}

/** The model of the same vendor whose name has the most words of this one's. */
export function findNearestPriced(vendor: VendorId, modelId: string): ModelInfo | undefined {
  const [kind, isChat] = [readKind(modelId), isForChats(modelId)];
  const name = [vendor, isChat, ...kind].join(" ");
  if (!nearest.has(name)) {
    if (nearest.size >= MOST_KEPT) nearest.clear();
    nearest.set(name, findNearest(vendor, kind, isChat));
  }
  return nearest.get(name);
}
