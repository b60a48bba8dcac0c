/** What the shell knows and the screens in it follow. */
import { createContext } from "react";
import type { Project } from "../lib/bridge/index.ts";

/** Whether "Local only" is on. */
export const LocalOnly = createContext(false);

/** Whether the settings lie over the screen. When they close, keys and choices may have changed. */
export const SettingsOpen = createContext(false);

/** Counts the sign-ins and sign-outs, for screens that show what lies with the account. */
export const AccountChanges = createContext(0);

/**
 * The projects that the window shows. Who asked for them anew would have the next question follow another device's choice
 * before the window shows it.
 */
export const Projects = createContext<readonly Project[]>([]);
