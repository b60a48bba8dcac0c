/** The model catalogue and the user's choices in it, as the daemon keeps them. */
import type { Result } from "../../bridge/contract.ts";
import type { Provider } from "../../bridge/providers.ts";
import { createDriftwellIpcClient, type IpcClient } from "../driftwellIpcClient.ts";

type Catalogue = Result<"models.list">;

/** The daemon sends the contract's shapes, so its lists pass on as they are. */
export function createModelCatalogProvider(
  client: IpcClient = createDriftwellIpcClient(),
): Provider<"models"> {
  return {
    async list() {
      const reply = (await client.request("LIST_MODELS")) as Partial<Catalogue>;
      return {
        models: reply.models as Catalogue["models"],
        favorites: reply.favorites as Catalogue["favorites"],
        fallbacks: reply.fallbacks ?? [],
        ...(reply.selected && { selected: reply.selected }),
        source: reply.source as Catalogue["source"],
        stale: reply.stale === true,
        ...(reply.cachedAt && { cachedAt: reply.cachedAt }),
      };
    },
    async select(model) {
      const { selected, synced } = await client.request("SELECT_MODEL", model);
      return { selected: selected as Result<"models.select">["selected"], synced: synced === true };
    },
    async setFavorite(model) {
      const { favorites, synced } = await client.request("SET_MODEL_FAVORITE", model);
      return { favorites: favorites as Catalogue["favorites"], synced: synced === true };
    },
    async setFallbacks(models) {
      const { fallbacks, synced } = await client.request("SET_MODEL_FALLBACKS", models);
      return { fallbacks: fallbacks as Catalogue["fallbacks"], synced: synced === true };
    },
  };
}
