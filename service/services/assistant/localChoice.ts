/**
 * The model where no page names one: of agents, routines, rooms, whiteboards, the help. Whoever has chosen one on this computer
 * as their answer model wants no vendor in its place, also while it is away. Undefined where any may answer.
 */
import { firstModelOf, isOffered } from "#node/vendors/chatModels.ts";
import type { ServiceContext } from "../../context.ts";
import { LOCAL_VENDOR } from "../conversations/localConversations.ts";
import { createPreferences } from "../preferences.ts";
import { createKeys } from "./keys.ts";
import { pinOf } from "./models.ts";
import { createServersModels } from "./vendorModels.ts";

export function createLocalChoice({ use }: ServiceContext) {
  const [keys, preferences] = [use(createKeys), use(createPreferences)];
  const localModels = use(createServersModels);

  return function findLocalPin(accountId: string): string | undefined {
    const { default_model: chosen } = preferences.get(accountId);
    // A service that others reach knows nothing of the models in somebody's window.
    if (!keys.offersLocalModels || chosen?.vendor !== LOCAL_VENDOR) return undefined;
    // Where it has others of its own, one of them answers in the place of the window's, and still no vendor.
    const server = localModels.connection();
    const isElsewhere = server !== undefined && !isOffered(server, chosen.model_id);
    return pinOf({ vendor: LOCAL_VENDOR, modelId: isElsewhere ? firstModelOf(server) : chosen.model_id });
  };
}
