/** How a program that was written for one vendor names the models of all: by their own ids, and one name for the router. */
import { isVendorId, type VendorId } from "#common/vendors.ts";
import {
  findVendorOf,
  isPriceKnown,
  listModels,
  listModelsOf,
  reachesModel,
} from "#node/vendors/catalogue.ts";
import { listKnownNames } from "#node/vendors/chatModels.ts";
import { refuse } from "../../errors.ts";
import type { VendorKey } from "./keys.ts";
import { pinOf, readLocalName } from "./models.ts";

/** Leaves the choice to the service. */
export const AUTO_MODEL = "corvane/auto";

export interface NamedModel {
  readonly id: string;
  readonly displayName: string;
}

/** Some vendors list too much to be offered, but a program that names one of these models knows it. */
const lists = ({ models }: VendorKey, name: string): boolean =>
  models?.some(({ modelId }) => modelId === name) === true;

/** Whether the keys are known to reach the model that a request names. Their vendors' own lists may not have been read yet. */
export function isKnownName(given: string, keys: readonly VendorKey[]): boolean {
  const name = given.replace(/^models\//, "");
  if (name === AUTO_MODEL) return keys.length > 0;
  const [vendor, ...rest] = name.split(":");
  return keys.some((key) => {
    const modelId = key.vendor === vendor ? rest.join(":") : name;
    return reachesModel(key, modelId) || lists(key, modelId);
  });
}

/** They answer with models of all makers, hundreds of which only their own lists name. Such a list can come late, or not at all. */
const HOSTS: readonly VendorId[] = ["openrouter", "together", "fireworks", "groq"];

/** The model that a request names, as a pin; undefined for the router's choice. */
export function readModelName(given: string, keys: readonly VendorKey[]): string | undefined {
  const name = given.replace(/^models\//, "");
  if (name === AUTO_MODEL) return undefined;
  const local = readLocalName(name, keys);
  if (local) return `ollama:${local}`;
  if (isVendorId(name.split(":")[0])) return name;
  const hasKey = (vendor: string) => keys.some((key) => key.vendor === vendor);
  // Some vendors put another one's name in front of its models, also of those that they have retired since.
  const known =
    keys.find((key) => reachesModel(key, name)) ??
    keys.find((key) => lists(key, name)) ??
    keys.find(({ vendor }) => listKnownNames(vendor).includes(name));
  if (known) return `${known.vendor}:${name}`;
  const [maker = "", ...rest] = name.split("/");
  const hosts = name.startsWith("accounts/fireworks/") ? ["fireworks"] : HOSTS;
  const isHost = ({ vendor, models, source }: VendorKey) =>
    hosts.includes(vendor) && !models && source !== "shared";
  const host = rest.length > 0 && !hasKey(maker) && keys.find(isHost);
  if (host) return `${host.vendor}:${name}`;
  if (isVendorId(maker) && rest.length > 0)
    return hasKey(maker) || !hasKey("openrouter") ? `${maker}:${rest.join("/")}` : `openrouter:${name}`;
  const vendor =
    listModels().find(({ modelId }) => modelId === name)?.vendor ?? findVendorOf(name.replace(/^ft:/, ""));
  if (vendor) return `${vendor}:${name}`;
  throw refuse(
    404,
    "model_not_found",
    `The service knows no model "${name}". Ask for one that its list of models names, or for "${AUTO_MODEL}".`,
  );
}

/** How OpenAI and Google call theirs. Models of this computer are "embeddinggemma" or "qwen3-embedding". */
const VENDORS_VECTOR_NAME = /^(?:text|gemini|embedding)-/;

/**
 * The same for a model that makes vectors. No list names these, so the prices tell whose it is, or else its name, by which
 * a new one is its vendor's whose form the program uses.
 */
export function readVectorModelName(
  given: string,
  keys: readonly VendorKey[],
  usual: VendorId,
): string | undefined {
  const name = given.replace(/^models\//, "");
  const local = readLocalName(name, keys);
  if (local) return `ollama:${local}`;
  if (name === AUTO_MODEL || isVendorId(name.split(":")[0])) return name === AUTO_MODEL ? undefined : name;
  const isKnownTo = (vendor: VendorId) =>
    (vendor !== "ollama" && isPriceKnown({ vendor, modelId: name })) ||
    keys.some((key) => key.vendor === vendor && key.models?.some(({ modelId }) => modelId === name));
  const unknown = VENDORS_VECTOR_NAME.test(name) ? usual : "ollama";
  return `${[usual, ...keys.map(({ vendor }) => vendor)].find(isKnownTo) ?? unknown}:${name}`;
}

/** What can be asked for with these keys. */
export function listModelNames(keys: readonly VendorKey[]): NamedModel[] {
  const models = keys.flatMap(listModelsOf);
  const isTwice = (id: string) => models.filter(({ modelId }) => modelId === id).length > 1;
  return [
    { id: AUTO_MODEL, displayName: "Chosen by Corvane" },
    ...models.map((model) => ({
      id: isTwice(model.modelId) ? pinOf(model) : model.modelId,
      displayName: model.displayName,
    })),
  ];
}
