/** Loads the four answers of the Costs page together. Each is kept for a minute, so that switching back costs nothing. */
import { useLoad } from "#ui/index.ts";
import { onSignOut } from "../../../lib/stores/auth.ts";
import { loadBreakdown, loadFinopsState, loadForecast, loadTimeseries, type SpendChoice } from "../api.ts";

export const SPEND_CACHE_TTL_MS = 60_000;

const spendCache = new Map<string, { value: Promise<unknown>; storedAt: number }>();
onSignOut(() => spendCache.clear());

/** The request itself is kept, so one that ends after a sign-out cannot fill the cache again. */
function loadCached<Value>(key: string, load: () => Promise<Value>): Promise<Value> {
  const kept = spendCache.get(key);
  if (kept && Date.now() - kept.storedAt < SPEND_CACHE_TTL_MS) return kept.value as Promise<Value>;
  const value = load();
  spendCache.set(key, { value, storedAt: Date.now() });
  value.catch(() => spendCache.delete(key));
  return value;
}

async function loadSpend(choice: SpendChoice) {
  const { dimension, range, metric, granularity, workspaceId: ws } = choice;
  const optional = <Value>(key: string, load: (choice: SpendChoice) => Promise<Value>) =>
    loadCached(key, () => load(choice)).catch(() => null);
  const [breakdown, timeseries, forecast, finopsState] = await Promise.all([
    loadCached(`bd:${dimension}:${range}:${ws}`, () => loadBreakdown(choice)),
    optional(`ts:${metric}:${granularity}:${range}:${ws}`, loadTimeseries),
    optional(`fc:${ws}`, loadForecast),
    optional(`state:${ws}`, loadFinopsState),
  ]);
  return { choice, breakdown, timeseries, forecast, finopsState };
}

/** `choice` says what the answers are for: they stay on screen while those of another choice load. */
export type SpendData = Awaited<ReturnType<typeof loadSpend>>;

export const useSpendData = (choice: SpendChoice) =>
  useLoad(() => loadSpend(choice), { key: choice.workspaceId, revision: JSON.stringify(choice) });
