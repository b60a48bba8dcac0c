/** The app's own product events, sent to the service up to a monthly limit in each browser. */

import type { telemetryApi } from "#common/api/telemetry.ts";
import { localStore, readStoredObject } from "#ui/helpers/storage.ts";
import { clientFor } from "../api/clientFor.ts";

const call = clientFor<typeof telemetryApi>();

const CAP_KEY = "corvane_mixpanel_cap_v1";
const MONTHLY_LIMITS = { events: 800_000, replays: 8_000 } as const;

interface QuotaOptions {
  storage?: Pick<Storage, "getItem" | "setItem">;
  now?: Date;
}

const count = (value: unknown) => (typeof value === "number" && Number.isFinite(value) ? value : 0);

/** Counts one unit; false once the month's limit is reached. */
export function consumeAnalyticsQuota(
  kind: "event" | "replay" = "event",
  options: QuotaOptions = {},
): boolean {
  const { storage, now = new Date() } = options;
  const store = storage
    ? { ...localStore, get: storage.getItem.bind(storage), set: storage.setItem.bind(storage) }
    : localStore;
  const month = now.toISOString().slice(0, 7);
  const stored = readStoredObject(store, CAP_KEY);
  const isCurrent = stored.month === month;
  const used = {
    month,
    events: isCurrent ? count(stored.events) : 0,
    replays: isCurrent ? count(stored.replays) : 0,
  };
  const counter = kind === "replay" ? "replays" : "events";
  if (used[counter] >= MONTHLY_LIMITS[counter]) return false;
  used[counter] += 1;
  try {
    store.set(CAP_KEY, JSON.stringify(used));
  } catch {
    // An event that can't be counted is still sent.
  }
  return true;
}

export function trackProductEvent(kind: string, meta: Record<string, unknown> = {}): void {
  if (!consumeAnalyticsQuota("event")) return;
  call("POST /v1/analytics/event", { body: { kind, meta } }).catch(() => {});
}
