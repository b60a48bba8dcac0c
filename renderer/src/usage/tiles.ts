/** What a usage bar is made of: tiles that each tell one measure, and the words and figures they share. */
export type UsageScope = "reply" | "conversation" | "month" | "session";
export const USAGE_SCOPE_LABELS: Record<UsageScope, string> = {
  reply: "This reply",
  conversation: "This conversation",
  month: "This month",
  session: "This session",
};

import { formatDecimal, formatFixedUsd } from "#common/figures.ts";

/**
 * The one list behind the UsageDensity type, the choices in the settings panel and the check of
 * stored values. A density added here also needs a label below, or the Record type fails to
 * compile.
 */
export const USAGE_DENSITIES = ["line", "comfortable", "detailed"] as const;
export type UsageDensity = (typeof USAGE_DENSITIES)[number];
export const USAGE_DENSITY_LABELS: Record<UsageDensity, string> = {
  line: "Line",
  comfortable: "Comfortable",
  detailed: "Detailed",
};

export interface UsageTileResult {
  value: string;
  detail?: string | undefined;
  /** The only thing that thresholds compare against. */
  amount?: number | undefined;
}

/**
 * A tile computes its result from the context and scope it is given. The defaultScope should be
 * one of scopes, as it replaces a stored scope that is not offered.
 */
export interface UsageTileDef<Context> {
  label: string;
  scopes: readonly UsageScope[];
  defaultScope: UsageScope;
  /** Nothing to tell hides the tile. */
  compute(context: Context, scope: UsageScope): UsageTileResult | undefined;
}

export type UsageRegistry<Context> = { readonly [id: string]: UsageTileDef<Context> };

export interface ChosenTile {
  id: string;
  scope: UsageScope;
}

/**
 * Null means that the grade has no limit. Limits are in the unit of the tile's amount, which may
 * differ from the unit it shows.
 */
export interface Thresholds {
  warning: number | null;
  critical: number | null;
}

export interface UsagePreset {
  label: string;
  density: UsageDensity;
  tiles: readonly ChosenTile[];
  thresholds?: { readonly [id: string]: Thresholds };
}

/**
 * The balanced preset is required because the default prefs are built from it; other names may be
 * missing.
 */
export type UsagePresets = { readonly [name: string]: UsagePreset } & { readonly balanced: UsagePreset };

/** A stored id may be the name of something that every object inherits. */
export const tileOf = <Context>(registry: UsageRegistry<Context>, id: unknown) =>
  typeof id === "string" && Object.hasOwn(registry, id) ? registry[id] : undefined;

export const dollars = (value = 0): string => formatFixedUsd(value);
/**
 * Groups digits by the locale of the environment, so 1520 reads "1,520" in US English.
 */
export const figure = (value = 0): string => value.toLocaleString();
export const seconds = (milliseconds: number): string => `${formatDecimal(milliseconds / 1000)} seconds`;

/**
 * Largest first: bytesInWords takes the first unit that fits, so another order would show
 * gigabytes as kilobytes.
 */
const UNITS = [
  [2 ** 30, "gigabytes", 2],
  [2 ** 20, "megabytes", 1],
  [2 ** 10, "kilobytes", 1],
] as const;

/**
 * Sizes that are missing, negative or not finite read as "0 bytes". 1536 is below a megabyte but
 * at least 1024, so it becomes 1.5 kilobytes; 512 fits no unit and is rounded to whole bytes.
 */
export function bytesInWords(bytes: number | undefined): string {
  if (bytes === undefined || !Number.isFinite(bytes) || bytes < 0) return "0 bytes";
  const unit = UNITS.find(([size]) => bytes >= size);
  if (!unit) return `${Math.round(bytes)} bytes`;
  const [size, name, decimals] = unit;
  return `${formatDecimal(bytes / size, decimals)} ${name}`;
}
