/** The look of the window: what the user chose, where it is kept, and how it reaches the style sheet. */
import { localStore, readStoredObject } from "#ui/helpers/storage.ts";

/**
 * Defines the choices of appearance and moves them between storage, memory and the page. This one
 * table yields the type, the check of stored values and the rows of the settings section, so an
 * option is added here first. What is read from storage passes through normaliseAppearance, and
 * applyAppearance then writes it to data attributes on the root element. Storing and applying are
 * separate steps, and neither does the other.
 */
export const APPEARANCE_OPTIONS = [
  {
    field: "mode",
    legend: "Mode",
    options: [
      { value: "system", label: "System" },
      { value: "light", label: "Light" },
      { value: "dark", label: "Dark" },
    ],
  },
  {
    field: "palette",
    legend: "Theme",
    options: [
      { value: "corvane", label: "Corvane" },
      { value: "midnight", label: "Midnight" },
      { value: "paper", label: "Paper" },
      { value: "forest", label: "Forest" },
      { value: "rose", label: "Rose" },
      { value: "high-contrast", label: "High contrast" },
    ],
  },
  {
    field: "density",
    legend: "Density",
    options: [
      { value: "comfortable", label: "Comfortable" },
      { value: "compact", label: "Compact" },
    ],
  },
  {
    field: "font",
    legend: "Typography",
    options: [
      { value: "sans", label: "Clear" },
      { value: "editorial", label: "Editorial" },
      { value: "mono", label: "Technical" },
    ],
  },
  {
    field: "fontSize",
    legend: "Text size",
    options: [
      { value: "standard", label: "Standard" },
      { value: "large", label: "Large" },
      { value: "xlarge", label: "Extra large" },
      { value: "xxlarge", label: "Huge" },
    ],
  },
] as const;

type Group = (typeof APPEARANCE_OPTIONS)[number];

/**
 * Each entry's field becomes a key whose type is the union of its option values, so density is
 * "comfortable" or "compact". This rests on the table's "as const"; without it the values would
 * widen to plain strings.
 */
export type DesktopAppearance = {
  [G in Group as G["field"]]: G["options"][number]["value"];
} & { reduceMotion: boolean };

/**
 * Also the fallback for each single field in normaliseAppearance, so every entry of the table
 * needs a default here.
 */
export const DEFAULT_APPEARANCE: DesktopAppearance = {
  mode: "system",
  palette: "corvane",
  density: "comfortable",
  font: "sans",
  fontSize: "standard",
  reduceMotion: false,
};

/**
 * Under another name, choices stored earlier would no longer be found.
 */
const STORED_AS = "corvane.desktop.appearance.v1";

/** Whatever it is given, the answer is complete and holds only values of the table. */
export function normaliseAppearance(value: unknown): DesktopAppearance {
  // The type of null is "object" as well, hence the second test. Anything that is no object counts
  // as empty and leads to the defaults.
  const given = (typeof value === "object" && value !== null ? value : {}) as Record<string, unknown>;
  // Fields are judged one by one: density "compact" with font "comic" keeps "compact" and falls
  // back to "sans". Keys that the table does not know are dropped.
  const chosen = APPEARANCE_OPTIONS.map(({ field, options }) => [
    field,
    options.some((option) => option.value === given[field]) ? given[field] : DEFAULT_APPEARANCE[field],
  ]);
  // Only the boolean true switches it on; the text "true" gives false.
  return { ...Object.fromEntries(chosen), reduceMotion: given.reduceMotion === true } as DesktopAppearance;
}

export const readStoredAppearance = (): DesktopAppearance =>
  normaliseAppearance(readStoredObject(localStore, STORED_AS));

export const storeAppearance = (appearance: DesktopAppearance): void =>
  localStore.set(STORED_AS, JSON.stringify(appearance));

const systemPrefersLight = () => window.matchMedia?.("(prefers-color-scheme: light)");

export function applyAppearance(appearance: DesktopAppearance): void {
  // Where the system states no light preference, or matchMedia does not exist, the mode "system"
  // ends up dark.
  const light =
    appearance.mode === "system" ? systemPrefersLight()?.matches === true : appearance.mode === "light";
  // Data attributes hold text, hence String for the boolean. The names turn into dashed ones:
  // fontSize is data-font-size in the style sheet.
  Object.assign(document.documentElement.dataset, {
    theme: light ? "corvane-light" : "corvane-dark",
    palette: appearance.palette,
    density: appearance.density,
    font: appearance.font,
    fontSize: appearance.fontSize,
    reduceMotion: String(appearance.reduceMotion),
  });
}

/** Keeps the window in the system's colours for as long as the mode says so. */
export function followSystemMode(appearance: DesktopAppearance): () => void {
  // Kept in a variable because the listener has to be removed from the same object it was added
  // to; each call of matchMedia returns a new one.
  const preference = systemPrefersLight();
  const apply = () => applyAppearance(appearance);
  apply();
  // A fixed mode has been applied above and needs no listener, but the caller still gets a
  // function to call. The listener stays with the appearance it was given, so after a change the
  // caller stops this one and calls again.
  if (appearance.mode !== "system") return () => {};
  preference?.addEventListener("change", apply);
  return () => preference?.removeEventListener("change", apply);
}
