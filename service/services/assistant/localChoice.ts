/**
 * The model where no page names one: of agents, routines, rooms, whiteboards, the help. Whoever has chosen one on this computer
 * as their answer model wants no vendor in its place, also while it is away. Undefined where any may answer.
 */
import type { ServiceContext } from "../../context.ts";
import { LOCAL_VENDOR } from "../conversations/localConversations.ts";
import { createPreferences } from "../preferences.ts";
import { createKeys } from "./keys.ts";
import { pinOf } from "./models.ts";

export function createLocalChoice({ use }: ServiceContext) {
  const [keys, preferences] = [use(createKeys), use(createPreferences)];

  return function findLocalPin(accountId: string): string | undefined {
    const { default_model: chosen } = preferences.get(accountId);
    // A service that others reach knows nothing of the models in somebody's window.
    if (!keys.offersLocalModels || chosen?.vendor !== LOCAL_VENDOR) return undefined;
    return pinOf({ vendor: LOCAL_VENDOR, modelId: chosen.model_id });
  };
}
