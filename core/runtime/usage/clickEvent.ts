/** One counted action of the user, cleaned of everything that could tell more than that it happened. */
import { randomUUID } from "node:crypto";
import { asRecord } from "#common/normalise.ts";

/**
 * The `outcome` type is derived from this list, so a new value has to be added only here.
 */
const VALID_OUTCOMES = ["success", "error", "blocked", "validation_error", "not_implemented"] as const;

/** Keys under which people's data might arrive, without case and punctuation. */
const FORBIDDEN_META_KEYS: ReadonlySet<string> = new Set(
  `path filepath filename file dir directory cwd prompt message content query question answer email user
  username name ip host hostname token secret password key authorization cookie privatekey contentkey
  mnemonic recoveryphrase candidaterecoveryphrase`.split(/\s+/),
);

export interface UsageEvent {
  id: string;
  timestamp: string;
  surface: "gui";
  category: string;
  action: string;
  outcome: (typeof VALID_OUTCOMES)[number];
  durationMs: number;
  metadata: Record<string, string | number | boolean>;
}

/**
 * Only null and undefined become empty; 0 and false turn into the texts `0` and `false`.
 */
export const trimmedText = (value: unknown) =>
  value === undefined || value === null ? "" : String(value).trim();

/**
 * Each character outside the set becomes an underscore, so `Vault Ops!` gives `Vault_Ops_`. The
 * fallback applies only to empty text: a name made up of forbidden characters alone stays a row of
 * underscores.
 */
const label = (value: string, fallback: string) =>
  value.replace(/[^A-Za-z0-9._:-]/g, "_").slice(0, 80) || fallback;

/**
 * A missing outcome means success, but one that is given and unknown, even an empty text, counts
 * as `error`.
 */
function outcomeOf(value: unknown): UsageEvent["outcome"] {
  if (value === undefined || value === null) return "success";
  const given = trimmedText(value).toLowerCase();
  return VALID_OUTCOMES.find((outcome) => outcome === given) ?? "error";
}

function filterMetadata(value: unknown): UsageEvent["metadata"] {
  const kept: [string, string | number | boolean][] = [];
  for (const [key, item] of Object.entries(asRecord(value))) {
    // Used only for the lookup: `File-Path` is found as `filepath`, while a permitted key keeps
    // its own spelling. A key such as `--` has nothing left and is dropped.
    const normalised = key.toLowerCase().replace(/[^a-z0-9]/g, "");
    if (!normalised || FORBIDDEN_META_KEYS.has(normalised)) continue;
    // Long texts are cut, not refused. Objects, null, NaN and infinite numbers match neither
    // branch and vanish.
    if (typeof item === "string") kept.push([key.slice(0, 48), item.slice(0, 120)]);
    else if (typeof item === "boolean" || Number.isFinite(item))
      kept.push([key.slice(0, 48), item as boolean | number]);
  }
  // If two keys are the same after the cut to 48 characters, the later one wins.
  return Object.fromEntries(kept);
}

export function sanitizeUsageEvent(raw: unknown): UsageEvent {
  const { id, timestamp, category, action, outcome, durationMs, metadata } = asRecord(raw);
  // Built field by field, so unknown properties of the input don't get through. A readable
  // timestamp keeps its original form, and an unreadable one is replaced by the present time.
  // Durations are rounded, 1.6 to 2, and negative ones become 0.
  return {
    id: typeof id === "string" && id ? id.slice(0, 64) : randomUUID(),
    timestamp:
      typeof timestamp === "string" && !Number.isNaN(Date.parse(timestamp))
        ? timestamp
        : new Date().toISOString(),
    surface: "gui",
    category: label(trimmedText(category).toLowerCase(), "general"),
    action: label(trimmedText(action), "unknown"),
    outcome: outcomeOf(outcome),
    durationMs:
      typeof durationMs === "number" && Number.isFinite(durationMs) && durationMs >= 0
        ? Math.round(durationMs)
        : 0,
    metadata: filterMetadata(metadata),
  };
}
