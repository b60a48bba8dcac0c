/** Lets any screen lead to the setting that it needs; the screen stays as it is behind the settings page. */
import { createContext } from "react";
import type { SettingsSection } from "../settings/sections.ts";

export const OpenSettings = createContext<(section: SettingsSection) => void>(() => {});
