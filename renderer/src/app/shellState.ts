/** What the shell knows and the screens in it follow. */
import { createContext } from "react";

/** Whether "Local only" is on. */
export const LocalOnly = createContext(false);

/** Whether the settings lie over the screen. When they close, keys and choices may have changed. */
export const SettingsOpen = createContext(false);

/** Counts the sign-ins and sign-outs, for screens that show what lies with the account. */
export const AccountChanges = createContext(0);
