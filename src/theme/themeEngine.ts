/** The look's state. A change goes to the document, this browser's storage, its other tabs and the account. */
import { createStore } from "zustand";
import { localStore } from "../../ui/storage.ts";
import { openChannel } from "../lib/openChannel.ts";
import { authStore } from "../lib/stores/auth.ts";
import { loadServerAppearance, saveServerAppearance } from "./api.ts";
import { applyAppearance } from "./applyAppearance.ts";
import { THEMES_BY_ID } from "./builtInThemes.ts";
import { isFramed, systemMode, watchSystemColorScheme } from "./colorScheme.ts";
import { THEME_KEYS } from "./keys.ts";
import { type AppearanceState, DEFAULT_APPEARANCE } from "./options.ts";
import { APPEARANCE_PRESETS } from "./presets.ts";
import { initThemeState, persistLegacyAppearance, readLegacyAppearance } from "./themeStorage.ts";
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
}

/** What the user has set wins over what the theme brings, except for the mode. */
function readStoredLook(): Look {
  const { themeId, overrides } = initThemeState();
  const ofTheme = themeToAppearance(themeId, overrides);
  const appearance = { ...DEFAULT_APPEARANCE, ...ofTheme, ...readLegacyAppearance() };
  appearance.theme = ofTheme.theme ?? (appearance.theme === "auto" ? "dark" : appearance.theme);
  return { themeId, overrides, appearance, preset: localStore.get(THEME_KEYS.preset) };
}

/** One save at a time, so that none overtakes another; of those that waited, the newest is sent. */
function createSaver() {
  let waiting: AppearanceState | null = null;
  let saving = false;
  return async (appearance: AppearanceState) => {
    waiting = appearance;
    if (saving) return;
    saving = true;
    while (waiting) {
      const next = waiting;
      waiting = null;
      await saveServerAppearance(next);
    }
    saving = false;
  };
}

export function createThemeEngine() {
  const saveToAccount = createSaver();
  let channel: BroadcastChannel | null = null;

  const store = createStore<ThemeState>()((set, get) => ({
    ...readStoredLook(),
    matchSystem: localStore.get(THEME_KEYS.matchSystem) === "true",
    setThemeId(themeId) {
      const appearance = { ...get().appearance, ...themeToAppearance(themeId, get().overrides) };
      localStore.set(THEME_KEYS.themeId, themeId);
      localStore.set(
        THEME_KEYS.lastOfMode[(themeModeOf(themeId) ?? appearance.theme) === "dark" ? "dark" : "light"],
        themeId,
      );
      publish({ themeId, appearance });
    },
    setOverrides(overrides) {
      localStore.set(THEME_KEYS.overrides, JSON.stringify(overrides));
      publish({
        overrides,
        appearance: { ...get().appearance, ...themeToAppearance(get().themeId, overrides) },
      });
    },
    setPreset(preset) {
      localStore.set(THEME_KEYS.preset, preset);
      const {
        id: _id,
        label: _label,
        ...settings
      } = APPEARANCE_PRESETS.find(({ id }) => id === preset) ?? {};
      publish({ preset, appearance: { ...get().appearance, ...settings } });
    },
    setAppearance: (appearance) => publish({ appearance }),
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

  function publish(change: Partial<Look>): void {
    show(change);
    const { appearance, preset, themeId, overrides } = store.getState();
    persistLegacyAppearance(appearance);
    channel?.postMessage({
      type: "appearance",
      appearance,
      preset,
      themeId,
      overrides,
    } satisfies ThemeSyncMessage);
    void saveToAccount(appearance);
  }

  /** Switches to the theme's pair when the system is in the other mode. */
  function followSystem(): void {
    const { matchSystem, themeId, setThemeId } = store.getState();
    const theme = THEMES_BY_ID.get(themeId);
    if (matchSystem && theme?.pair && theme.appearance.mode !== systemMode()) setThemeId(theme.pair);
  }

  async function adoptAccountAppearance(): Promise<void> {
    const before = store.getState().appearance;
    const saved = await loadServerAppearance();
    const { appearance: current, themeId } = store.getState();
    // A change made while the copy was on its way is the newer one.
    if (!saved || current !== before) return;
    const appearance = { ...current, ...saved, theme: themeModeOf(themeId) ?? saved.theme ?? current.theme };
    show({ appearance });
    if (!isFramed()) persistLegacyAppearance(appearance);
  }

  /** Dresses the document and keeps it in step, until the returned function is called. */
  function start(): () => void {
    apply();
    channel = openChannel("dw_theme_sync");
    channel?.addEventListener("message", ({ data }: MessageEvent<ThemeSyncMessage>) => {
      const { type, ...look } = data;
      if (type === "appearance") show(look);
    });
    followSystem();
    const stopWatchingScheme = watchSystemColorScheme(() => {
      apply();
      followSystem();
    });
    if (authStore.getState().isLoggedIn) void adoptAccountAppearance();
    const stopWatchingSignIn = authStore.subscribe((state, earlier) => {
      if (state.isLoggedIn && !earlier.isLoggedIn) void adoptAccountAppearance();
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
