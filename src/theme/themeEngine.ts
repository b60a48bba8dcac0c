/** The look's state. A change goes to the document, this browser's storage, its other tabs and the account. */
import { createStore } from "zustand";
import { localStore } from "#ui/helpers/storage.ts";
import { openChannel } from "../lib/openChannel.ts";
import { authStore } from "../lib/stores/auth.ts";
import { loadServerAppearance, saveServerAppearance } from "./api.ts";
import { applyAppearance } from "./applyAppearance.ts";
import { isFramed, systemMode, watchSystemColorScheme } from "./colorScheme.ts";
import { THEME_KEYS } from "./keys.ts";
import { type AppearanceState, DEFAULT_APPEARANCE } from "./options.ts";
import { APPEARANCE_PRESETS } from "./presets.ts";
import { initThemeState, persistLegacyAppearance, readLegacyAppearance } from "./themeStorage.ts";
import { THEMES_BY_ID } from "./themeTraits.ts";
import { type ThemeOverrides, themeModeOf, themeToAppearance } from "./traits.ts";

interface Look {
  appearance: AppearanceState;
  preset: string | null;
  themeId: string;
  overrides: ThemeOverrides;
}

export type ThemeSyncMessage = { type: "appearance" } & Look;

export interface ThemeState extends Look {
  matchSystem: boolean;
  /** Also takes on the font, size, density, corners and accent that a built-in theme brings. */
  setThemeId(id: string): void;
  setOverrides(overrides: ThemeOverrides): void;
  setPreset(presetId: string): void;
  setAppearance(appearance: AppearanceState): void;
  setMatchSystem(on: boolean): void;
  /** Every change is saved by itself, silently; this one rejects when it fails. */
  saveToAccount(): Promise<void>;
}

/** What the user has set wins over what the theme brings, except for the mode. */
function readStoredLook(): Look {
  const { themeId, overrides } = initThemeState();
  const ofTheme = themeToAppearance(themeId, overrides);
  const appearance = { ...DEFAULT_APPEARANCE, ...ofTheme, ...readLegacyAppearance() };
  appearance.theme = ofTheme.theme ?? (appearance.theme === "auto" ? "dark" : appearance.theme);
  return { themeId, overrides, appearance, preset: localStore.get(THEME_KEYS.preset) };
}

const changedFields = (before: AppearanceState, after: AppearanceState): Partial<AppearanceState> =>
  Object.fromEntries(
    Object.entries(after).filter(([field, value]) => before[field as keyof AppearanceState] !== value),
  );

export function createThemeEngine() {
  /** The user's changes that the account doesn't have yet. */
  let unsaved: Partial<AppearanceState> | null = null;
  let lastMerge = Promise.resolve();
  let channel: BroadcastChannel | null = null;

  const store = createStore<ThemeState>()((set, get) => ({
    ...readStoredLook(),
    matchSystem: localStore.get(THEME_KEYS.matchSystem) === "true",
    setThemeId(themeId) {
      const traits = themeToAppearance(themeId, get().overrides);
      const mode = themeModeOf(themeId) ?? traits.theme ?? get().appearance.theme;
      localStore.set(THEME_KEYS.themeId, themeId);
      localStore.set(THEME_KEYS.lastOfMode[mode === "dark" ? "dark" : "light"], themeId);
      // A typed accent was checked against the earlier theme's background.
      publish({ ...traits, customAccent: null }, { themeId });
    },
    setOverrides(overrides) {
      localStore.set(THEME_KEYS.overrides, JSON.stringify(overrides));
      publish(themeToAppearance(get().themeId, overrides), { overrides });
    },
    setPreset(preset) {
      localStore.set(THEME_KEYS.preset, preset);
      const {
        id: _id,
        label: _label,
        ...settings
      } = APPEARANCE_PRESETS.find(({ id }) => id === preset) ?? {};
      publish(settings, { preset });
    },
    setAppearance: (appearance) => publish(changedFields(get().appearance, appearance)),
    saveToAccount: () => saveChanges({}),
    setMatchSystem(matchSystem) {
      localStore.set(THEME_KEYS.matchSystem, String(matchSystem));
      set({ matchSystem });
      followSystem();
    },
  }));

  function apply(): void {
    const { themeId, appearance } = store.getState();
    applyAppearance(themeId, appearance);
  }

  function show(change: Partial<Look>): void {
    store.setState(change);
    apply();
  }

  function publish(settings: Partial<AppearanceState>, choice: Partial<Look> = {}): void {
    show({ ...choice, appearance: { ...store.getState().appearance, ...settings } });
    const { appearance, preset, themeId, overrides } = store.getState();
    persistLegacyAppearance(appearance);
    channel?.postMessage({
      type: "appearance",
      appearance,
      preset,
      themeId,
      overrides,
    } satisfies ThemeSyncMessage);
    void saveChanges(settings);
  }

  /** Switches to the theme's pair when the system is in the other mode. */
  function followSystem(): void {
    const { matchSystem, themeId, setThemeId } = store.getState();
    const theme = THEMES_BY_ID.get(themeId);
    if (matchSystem && theme?.pair && theme.appearance.mode !== systemMode()) setThemeId(theme.pair);
  }

  /**
   * Lays the user's changes over the account's copy, shows the result and saves it. The copy is read first and a
   * failed read saves nothing, or this tab's defaults would replace the settings that only the account keeps.
   */
  async function mergeWithAccount(): Promise<void> {
    const saved = await loadServerAppearance();
    const changes = unsaved;
    const { appearance: current, themeId } = store.getState();
    const merged = { ...current, ...saved, ...changes };
    const appearance = { ...merged, theme: themeModeOf(themeId) ?? merged.theme };
    show({ appearance });
    if (!isFramed()) persistLegacyAppearance(appearance);
    if (!changes) return;
    await saveServerAppearance(appearance);
    if (unsaved === changes) unsaved = null;
  }

  /** One merge at a time, so that none overtakes another. */
  function queueMerge(isNeeded: () => boolean): Promise<void> {
    const merge = lastMerge.then(() => {
      if (authStore.getState().isLoggedIn && isNeeded()) return mergeWithAccount();
    });
    // The look must never fail a page. What was not saved goes along with the next change.
    lastMerge = merge.catch(() => {});
    return merge;
  }

  function saveChanges(changes: Partial<AppearanceState>): Promise<void> {
    unsaved = { ...unsaved, ...changes };
    return queueMerge(() => unsaved !== null);
  }

  function adoptAccountAppearance(): void {
    unsaved = null;
    void queueMerge(() => true);
  }

  /** Dresses the document and keeps it in step, until the returned function is called. */
  function start(): () => void {
    apply();
    channel = openChannel("dw_theme_sync");
    channel?.addEventListener("message", ({ data }: MessageEvent<ThemeSyncMessage>) => {
      const { type, ...look } = data;
      if (type === "appearance") show(look);
    });
    if (authStore.getState().isLoggedIn) adoptAccountAppearance();
    followSystem();
    const stopWatchingScheme = watchSystemColorScheme(() => {
      apply();
      followSystem();
    });
    const stopWatchingSignIn = authStore.subscribe((state, earlier) => {
      if (state.isLoggedIn && !earlier.isLoggedIn) adoptAccountAppearance();
    });
    return () => {
      stopWatchingScheme();
      stopWatchingSignIn();
      channel?.close();
      channel = null;
    };
  }

  return { store, start };
}
