/** The model catalogue and the user's choices in it, as the daemon keeps them. */
import type { Provider } from "../../bridge/providers.ts";
import { createDriftwellIpcClient, type IpcClient } from "../driftwellIpcClient.ts";
import { readReply } from "../readReply.ts";

/**
 * Each method sends one command to the daemon and reads the reply under the name of the matching
 * contract call. Nothing is kept here between calls, and a request that fails rejects the call.
 */
export function createModelCatalogProvider(
  client: IpcClient = createDriftwellIpcClient(),
): Provider<"models"> {
  return {
    // "mid" and "cache" are defaults for a reply without a usable `tier` or `source`; the first
    // applies to each model in the list.
    list: async () =>
      readReply("models.list", await client.request("LIST_MODELS"), {
        models: { tier: "mid" },
        source: "cache",
      }),
    select: async (model) => readReply("models.select", await client.request("SELECT_MODEL", model)),
    selectAutomatic: async () =>
      readReply("models.selectAutomatic", await client.request("SELECT_AUTOMATIC_MODEL")),
    setFavorite: async (model) =>
      readReply("models.setFavorite", await client.request("SET_MODEL_FAVORITE", model)),
    setFallbacks: async (models) =>
      readReply("models.setFallbacks", await client.request("SET_MODEL_FALLBACKS", models)),
  };
}
