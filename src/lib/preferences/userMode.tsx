/**
 * How much of the interface shows: the standard or the advanced set. Kept in step across tabs; a browser without a
 * choice of its own takes the account's.
 */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useRef, useState } from "react";
import type { preferencesApi } from "#common/api/settings/preferences.ts";
import { localStore } from "#ui/helpers/storage.ts";
import { clientFor } from "../api/clientFor.ts";
import { openChannel } from "../openChannel.ts";
import { authStore } from "../stores/auth.ts";
import { useOnlineStatus } from "./useBrowser.ts";

/**
 * "simple" and "standard" both show the standard set; `showAdvanced` is true for "advanced" alone.
 */
export type UserMode = "simple" | "standard" | "advanced";
export type Level = "novice" | "intermediate" | "expert";

const call = clientFor<typeof preferencesApi>();

const MODE_KEY = "dw_user_mode";
const CHANNEL = "dw_persona_sync";
export const LEVEL_ORDER: Readonly<Record<Level, number>> = { novice: 0, intermediate: 1, expert: 2 };

/** Older releases kept the choice under these keys. */
const OLDER_KEYS: readonly { key: string; advanced: readonly string[] }[] = [
  { key: "dw_show_advanced", advanced: ["true"] },
  { key: "dw_ui_level", advanced: ["expert", "intermediate"] },
];

const isUserMode = (value: unknown): value is UserMode =>
  value === "simple" || value === "standard" || value === "advanced";

/**
 * A value under one of the keys is enough, valid or not.
 */
const hasOwnChoice = (): boolean =>
  [MODE_KEY, ...OLDER_KEYS.map(({ key }) => key)].some((key) => localStore.get(key) !== null);

const modeFor = (advanced: boolean): UserMode => (advanced ? "advanced" : "standard");

/**
 * Reads without writing. The first older key that holds a value decides, even against a later one:
 * "false" under `dw_show_advanced` gives standard although `dw_ui_level` says "expert".
 */
function lookUpMode(): { mode: UserMode; olderKey?: string } {
  const stored = localStore.get(MODE_KEY);
  if (isUserMode(stored)) return { mode: stored };
  for (const { key, advanced } of OLDER_KEYS) {
    const value = localStore.get(key);
    if (value !== null) return { mode: modeFor(advanced.includes(value)), olderKey: key };
  }
  return { mode: "standard" };
}

/** The mode to start with; a choice under an older key moves to the present one. */
export function readUserMode(): UserMode {
  const { mode, olderKey } = lookUpMode();
  if (olderKey) {
    // Written under the present key before the older one goes, so the choice is stored at every
    // moment between.
    localStore.set(MODE_KEY, mode);
    localStore.remove(olderKey);
  }
  return mode;
}

export interface UserModeValue {
  userMode: UserMode;
  setUserMode(mode: UserMode): void;
  showAdvanced: boolean;
  setShowAdvanced(on: boolean): void;
  level: Level;
  setLevel(level: Level): void;
}

/**
 * Derives the switch and the level from the mode, so the three cannot disagree. The level has two
 * outcomes here: setting "intermediate" turns the mode to advanced, and the level then reads
 * "expert".
 */
function describe(userMode: UserMode, setUserMode: (mode: UserMode) => void): UserModeValue {
  const showAdvanced = userMode === "advanced";
  const setShowAdvanced = (on: boolean) => setUserMode(modeFor(on));
  return {
    userMode,
    setUserMode,
    showAdvanced,
    setShowAdvanced,
    level: showAdvanced ? "expert" : "novice",
    setLevel: (level) => setShowAdvanced(level === "expert" || level === "intermediate"),
  };
}

const UserModeContext = createContext<UserModeValue | null>(null);

export function UserModeProvider({ children }: { children: ReactNode }) {
  const [userMode, setMode] = useState(readUserMode);
  const channel = useRef<BroadcastChannel | null>(null);

  useEffect(() => {
    const onStorage = (event: StorageEvent) => {
      // A removed key arrives as null and is ignored, so this tab keeps the mode it shows.
      if (event.key === MODE_KEY && isUserMode(event.newValue)) setMode(event.newValue);
    };
    window.addEventListener("storage", onStorage);
    channel.current = openChannel(CHANNEL);
    // Sets the state and neither stores nor posts, so tabs do not echo each other. A message
    // without a valid mode may still carry the plain switch.
    channel.current?.addEventListener("message", ({ data }) => {
      if (data?.type !== "persona") return;
      if (isUserMode(data.userMode)) setMode(data.userMode);
      else if (typeof data.showAdvanced === "boolean") setMode(modeFor(data.showAdvanced));
    });
    return () => {
      window.removeEventListener("storage", onStorage);
      channel.current?.close();
      channel.current = null;
    };
  }, []);

  const userId = authStore((state) => state.user?.id);
  const isOnline = useOnlineStatus();
  useEffect(() => {
    // Runs again when the user or the connection changes, so a browser that was offline at sign-in
    // asks once it is back.
    if (!userId || !isOnline || hasOwnChoice()) return;
    let isWanted = true;
    call("GET /v1/prefs")
      .then(({ prefs }) => {
        const mode = prefs.user_mode;
        // Checked again because the user may have chosen while the request ran. The account's mode
        // is not stored, so it does not become this browser's own choice and is asked for anew at
        // the next opening.
        if (isWanted && isUserMode(mode) && !hasOwnChoice()) setMode(mode);
      })
      .catch(() => {});
    return () => {
      // A reply for an earlier user, or after unmounting, must not set the mode.
      isWanted = false;
    };
  }, [userId, isOnline]);

  const value = useMemo(
    () =>
      describe(userMode, (mode) => {
        if (!isUserMode(mode)) return;
        // This tab changes first, then storage, the other tabs and the account. If the account's
        // update fails, the choice still holds in this browser.
        setMode(mode);
        localStore.set(MODE_KEY, mode);
        channel.current?.postMessage({
          type: "persona",
          userMode: mode,
          showAdvanced: mode === "advanced",
        });
        call("PATCH /v1/prefs", { body: { user_mode: mode }, retry401: false }).catch(() => {});
      }),
    [userMode],
  );
  return <UserModeContext value={value}>{children}</UserModeContext>;
}

/** Outside the provider: the stored mode, and setters that do nothing. */
export function useUserMode(): UserModeValue {
  // This runs at each render, so it uses the lookup that leaves older keys in place. Such a
  // component is not drawn again when the mode changes.
  return useContext(UserModeContext) ?? describe(lookUpMode().mode, () => {});
}

/**
 * The minimum itself passes: "intermediate" against "intermediate" compares 1 with 1.
 */
export function isLevelAtLeast(level: Level, minimum: Level): boolean {
  return LEVEL_ORDER[level] >= LEVEL_ORDER[minimum];
}

/** Names the levels that its children are meant for. It hides nothing. */
export function LevelGate({ children }: { min?: Level; only?: Level; hideOn?: Level; children: ReactNode }) {
  return children;
}
