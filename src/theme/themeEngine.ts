/** The look's state. A change goes to the document, this browser's storage, its other tabs and the account. */
import { createStore } from "zustand";
import { localStore } from "#ui/helpers/storage.ts";
import { openChannel } from "../lib/openChannel.ts";
import { authStore } from "../lib/stores/auth.ts";
import { loadServerAppearance, saveOwnSettings } from "./api.ts";
import { applyAppearance } from "./applyAppearance.ts";
import { isFramed, systemMode, watchSystemColorScheme } from "./colorScheme.ts";
import { THEME_KEYS } from "./keys.ts";
import type { AppearanceState } from "./options.ts";
import { APPEARANCE_PRESETS } from "./presets.ts";
import { initThemeState, persistLook, readOwnSettings } from "./themeStorage.ts";
import { DEFAULT_THEME_ID, THEMES_BY_ID } from "./themeTraits.ts";
import {
  dropBrought,
  lookOf,
  type OwnSettings,
  overlay,
  type ThemeOverrides,
  themeModeOf,
} from "./traits.ts";

interface Choice {
  themeId: string;
  overrides: ThemeOverrides;
  /** What the user has set by hand. It stays when the theme changes, and follows the account. */
  own: OwnSettings;
  preset: string | null;
  matchSystem: boolean;
}

export type ThemeSyncMessage = { type: "appearance" } & Choice;

export interface ThemeState extends Choice {
  /** The theme's look, with the user's own settings over it. */
  appearance: AppearanceState;
  /** Font, size, density, corners and accent come and go with the theme, unless the user has set them. */
  setThemeId(id: string): void;
  /** A theme that the user has just made also holds over what was set before. */
  wearNewTheme(id: string): void;
  setOverrides(overrides: ThemeOverrides): void;
  setPreset(presetId: string): void;
  /** What differs from the current appearance counts as set by hand. */
  setAppearance(appearance: AppearanceState): void;
  /** Back to the house theme, without own settings. */
  reset(): void;
  setMatchSystem(on: boolean): void;
  /** Every change is saved by itself, silently; this one rejects when it fails. */
  saveToAccount(): Promise<void>;
}

const wear = (choice: Choice) => ({
  ...choice,
  appearance: lookOf(choice.themeId, choice.overrides, choice.own),
});

function readStoredLook() {
  const { themeId, overrides } = initThemeState();
  const own = readOwnSettings(themeId, overrides);
  return wear({
    themeId,
    overrides,
    own,
    preset: localStore.get(THEME_KEYS.preset),
    matchSystem: localStore.get(THEME_KEYS.matchSystem) === "true",
  });
}

const changedFields = (before: AppearanceState, { theme: _theme, ...after }: AppearanceState): OwnSettings =>
  Object.fromEntries(
    Object.entries(after).filter(([field, value]) => before[field as keyof AppearanceState] !== value),
  );

export function createThemeEngine() {
  /** The user's changes that the account doesn't have yet; undefined for a setting that was taken back. */
  let unsaved: OwnSettings | null = null;
  let lastMerge = Promise.resolve();
  let channel: BroadcastChannel | null = null;

  const store = createStore<ThemeState>()((_set, get) => ({
    ...readStoredLook(),
    setThemeId(themeId) {
      localStore.set(THEME_KEYS.themeId, themeId);
      localStore.set(THEME_KEYS.lastOfMode[themeModeOf(themeId) ?? "dark"], themeId);
      // A typed accent was checked against the earlier theme's background.
      publish({ themeId }, { customAccent: undefined });
    },
    wearNewTheme(themeId) {
      get().setThemeId(themeId);
      const chosenInTheme = ["colorTheme", "fontFamily", "density", "radius"];
      publish({}, Object.fromEntries(chosenInTheme.map((field) => [field, undefined])));
    },
    setOverrides(overrides) {
      localStore.set(THEME_KEYS.overrides, JSON.stringify(overrides));
      publish({ overrides });
    },
    setPreset(preset) {
      localStore.set(THEME_KEYS.preset, preset);
      const {
        id: _id,
        label: _label,
        theme: _theme,
        ...settings
      } = APPEARANCE_PRESETS.find(({ id }) => id === preset) ?? {};
      publish({ preset }, settings);
    },
    setAppearance: (appearance) => publish({}, changedFields(get().appearance, appearance)),
    reset() {
      get().setMatchSystem(false);
      get().setThemeId(DEFAULT_THEME_ID);
      publish({}, Object.fromEntries(Object.keys(get().appearance).map((field) => [field, undefined])));
    },
    saveToAccount: () => saveChanges({}),
    setMatchSystem(matchSystem) {
      localStore.set(THEME_KEYS.matchSystem, String(matchSystem));
      publish({ matchSystem });
      followSystem();
    },
  }));

  function apply(): void {
    const { themeId, appearance, own } = store.getState();
    applyAppearance(themeId, appearance, own);
  }

  function show(change: Partial<Choice>): void {
    const { themeId, overrides, own, preset, matchSystem } = store.getState();
    store.setState(wear({ themeId, overrides, own, preset, matchSystem, ...change }));
    apply();
  }

  function publish(choice: Partial<Choice>, settings: OwnSettings = {}): void {
    show({ ...choice, own: overlay(store.getState().own, settings) });
    const { preset, matchSystem, themeId, overrides, own, appearance } = store.getState();
    persistLook(appearance.theme, own);
    channel?.postMessage({
      type: "appearance",
      preset,
      matchSystem,
      themeId,
      overrides,
      own,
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
    const { themeId, overrides, own: here } = store.getState();
    const own = overlay(saved ? dropBrought(saved, themeId, overrides) : here, changes ?? {});
    show({ own });
    if (!isFramed()) persistLook(store.getState().appearance.theme, own);
    if (!changes) return;
    await saveOwnSettings(own);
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

  function saveChanges(changes: OwnSettings): Promise<void> {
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
    // Another device may have changed the look while this tab lay open behind others.
    const catchUp = () => {
      if (document.visibilityState === "visible") void queueMerge(() => true);
    };
    document.addEventListener("visibilitychange", catchUp);
    const stopWatchingScheme = watchSystemColorScheme(() => {
      apply();
      followSystem();
    });
    const stopWatchingSignIn = authStore.subscribe((state, earlier) => {
      if (state.isLoggedIn && !earlier.isLoggedIn) adoptAccountAppearance();
    });
    return () => {
      document.removeEventListener("visibilitychange", catchUp);
      stopWatchingScheme();
      stopWatchingSignIn();
      channel?.close();
      channel = null;
    };
  }

  return { store, start };
}
