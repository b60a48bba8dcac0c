/** What the user chose for one usage bar, and the cells that follow from it. */
import { localStore } from "#ui/helpers/storage.ts";
import { CHAT_USAGE_TILES } from "./chatTiles.ts";
import {
  type ChosenTile,
  type Thresholds,
  tileOf,
  USAGE_DENSITIES,
  type UsageDensity,
  type UsagePresets,
  type UsageRegistry,
  type UsageTileResult,
} from "./tiles.ts";

/**
 * The stored form of a bar. Whatever comes from storage passes through normalizeUsageBarPrefs
 * first, so the tiles and density can be relied on, while the single thresholds cannot.
 */
export interface UsageBarPrefs {
  version: 1;
  enabled: boolean;
  collapsed: boolean;
  density: UsageDensity;
  tiles: ChosenTile[];
  /** By tile id. Stored values are taken as they are, so an entry may be anything. */
  thresholds: { readonly [id: string]: Thresholds };
}

type Registry<Context> = UsageRegistry<Context>;
/**
 * The null check is needed because typeof null is "object" as well.
 */
const isObject = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null;

export function defaultUsageBarPrefs<Context>(
  registry: Registry<Context>,
  presets: UsagePresets,
): UsageBarPrefs {
  // Compared by identity, since the default limits concern contextFullness, a tile of the chat
  // registry. A copy of that registry would start without limits.
  const isChat = (registry as unknown) === CHAT_USAGE_TILES;
  // The tile list is copied so that the prefs do not share an array with the preset.
  return {
    version: 1,
    enabled: true,
    collapsed: false,
    density: presets.balanced.density,
    tiles: [...presets.balanced.tiles],
    thresholds: isChat ? { contextFullness: { warning: 70, critical: 90 } } : {},
  };
}

/**
 * Repairs each field by itself, so one bad value does not cost the user the rest. A density of
 * "huge" falls back to the balanced one, and enabled turns off for exactly false, so a stored 0
 * still means on. A tile list that is not an array gives the default tiles, but an empty array
 * stays empty, because choosing no tiles is a valid choice.
 */
export function normalizeUsageBarPrefs<Context>(
  raw: unknown,
  registry: Registry<Context>,
  presets: UsagePresets,
): UsageBarPrefs {
  const defaults = defaultUsageBarPrefs(registry, presets);
  if (!isObject(raw)) return defaults;
  const tiles = Array.isArray(raw.tiles)
    ? raw.tiles.flatMap((entry: Partial<ChosenTile> | null) => {
        const tile = tileOf(registry, entry?.id);
        // Drops null entries and ids the registry does not have, since no cell could be computed
        // for them.
        if (!tile || !entry?.id) return [];
        // A scope the tile does not offer gives way to its default: cost with "week" becomes cost
        // with "conversation".
        const scope = tile.scopes.find((offered) => offered === entry.scope) ?? tile.defaultScope;
        return { id: entry.id, scope };
      })
    : defaults.tiles;
  return {
    version: 1,
    enabled: raw.enabled !== false,
    collapsed: Boolean(raw.collapsed),
    density: USAGE_DENSITIES.find((density) => density === raw.density) ?? defaults.density,
    tiles,
    thresholds: isObject(raw.thresholds)
      ? (raw.thresholds as UsageBarPrefs["thresholds"])
      : defaults.thresholds,
  };
}

export function loadUsageBarPrefs<Context>(
  storageKey: string,
  registry: Registry<Context>,
  presets: UsagePresets,
): UsageBarPrefs {
  try {
    // A key that was never stored reads as the text "null", which parses to null and yields the
    // defaults. Broken JSON throws and reaches the same defaults through the catch.
    return normalizeUsageBarPrefs(JSON.parse(localStore.get(storageKey) ?? "null"), registry, presets);
  } catch {
    return defaultUsageBarPrefs(registry, presets);
  }
}

/**
 * Returns the normalized prefs it has written, so the caller can go on with exactly what a later
 * load would give.
 */
export function saveUsageBarPrefs<Context>(
  prefs: UsageBarPrefs,
  storageKey: string,
  registry: Registry<Context>,
  presets: UsagePresets,
): UsageBarPrefs {
  const sound = normalizeUsageBarPrefs(prefs, registry, presets);
  localStore.set(storageKey, JSON.stringify(sound));
  return sound;
}

export function applyUsageBarPreset<Context>(
  prefs: UsageBarPrefs,
  name: string,
  registry: Registry<Context>,
  presets: UsagePresets,
): UsageBarPrefs {
  // The own-property check keeps a name such as "toString" from finding an inherited function. An
  // unknown name returns the same prefs object, unchanged.
  const preset = Object.hasOwn(presets, name) ? presets[name] : undefined;
  if (!preset) return prefs;
  // The default applies when the preset has no thresholds: after Budget watcher, choosing Minimal
  // keeps the limits of 70 and 90.
  const { density, tiles, thresholds = prefs.thresholds } = preset;
  return normalizeUsageBarPrefs({ ...prefs, density, tiles, thresholds }, registry, presets);
}

type UsageSeverity = "normal" | "warning" | "critical";

export function usageTileSeverity(
  id: string,
  { amount }: UsageTileResult,
  thresholds: UsageBarPrefs["thresholds"],
): UsageSeverity {
  // Read as unknown, since a stored entry may be null or a string; anything but an object counts
  // as having no limits.
  const limits: unknown = Object.hasOwn(thresholds, id) ? thresholds[id] : undefined;
  if (amount === undefined || amount === null || !isObject(limits)) return "normal";
  // Reaching a limit exactly is enough. A null limit fails the type check; compared directly it
  // would act as 0 and be reached at once.
  const reaches = (limit: unknown) => typeof limit === "number" && amount >= limit;
  // Critical is asked first, because an amount of 95 reaches both 70 and 90 and the higher grade
  // has to win.
  if (reaches(limits.critical)) return "critical";
  return reaches(limits.warning) ? "warning" : "normal";
}

export interface UsageCell extends ChosenTile {
  label: string;
  manyScopes: boolean;
  result: UsageTileResult;
  severity: UsageSeverity;
}

/**
 * Keeps the user's order and leaves out tiles that have nothing to tell, so there may be fewer
 * cells than chosen tiles. The result follows from the arguments alone and nothing is stored.
 */
export function computeUsageCells<Context>(
  { tiles, thresholds }: UsageBarPrefs,
  context: Context,
  registry: Registry<Context>,
): UsageCell[] {
  return tiles.flatMap(({ id, scope }) => {
    const tile = tileOf(registry, id);
    const result = tile?.compute(context, scope);
    if (!tile || !result) return [];
    const severity = usageTileSeverity(id, result, thresholds);
    return { id, scope, label: tile.label, manyScopes: tile.scopes.length > 1, result, severity };
  });
}
