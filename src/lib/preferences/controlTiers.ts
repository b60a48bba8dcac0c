/** Which of the chat's controls may show, and the tab's switch that shows them all. */
import { sessionStore } from "#ui/helpers/storage.ts";
import { useStoredChoice } from "./useStoredChoice.ts";

export const CAPABILITY_TIERS = {
  1: ["theme", "send", "newChat", "attach", "copy", "trace"],
  2: ["modelPicker", "regenerate", "history", "feedback", "search"],
  3: [
    "verify",
    "modelOverride",
    "personaDepth",
    "costMeter",
    "rightRail",
    "statusBarDense",
    "chatDesignToggle",
  ],
} as const;

const CURRENT_TIER: unknown = 3;
const SWITCH_KEY = "dw_show_all_controls";
const CHANGED = "dw:show-all-controls-changed";

/** The controls of a tier and of those below it; a tier that is no number counts as the lowest. */
function controlsUpTo(tier: unknown): Set<string> {
  const highest = Math.min(3, Math.max(1, Number(tier) || 1));
  const rows = Object.entries(CAPABILITY_TIERS).filter(([row]) => Number(row) <= highest);
  return new Set(rows.flatMap(([, names]) => names));
}

const ALL_CONTROLS = controlsUpTo(3);
const CURRENT_CONTROLS = controlsUpTo(CURRENT_TIER);

const readShowAll = () => sessionStore.get(SWITCH_KEY) === "1";

/** Without true or false it toggles. */
function setShowAllControls(next?: unknown): void {
  const showAll = typeof next === "boolean" ? next : !readShowAll();
  if (showAll) sessionStore.set(SWITCH_KEY, "1");
  else sessionStore.remove(SWITCH_KEY);
  window.dispatchEvent(new CustomEvent(CHANGED, { detail: { showAll } }));
}

export function useShowAllControls(): readonly [boolean, typeof setShowAllControls] {
  return [useStoredChoice(readShowAll, { changed: CHANGED }), setShowAllControls];
}

export function useCapabilities<Name extends string>(...names: Name[]): Record<Name, boolean> {
  const [showAll] = useShowAllControls();
  const enabled = showAll ? ALL_CONTROLS : CURRENT_CONTROLS;
  return Object.fromEntries(names.map((name) => [name, enabled.has(name)])) as Record<Name, boolean>;
}
