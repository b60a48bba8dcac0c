/** The settings sections in the order of their list. Five of them are routes as well. */
export const DESKTOP_SETTINGS_SECTIONS = [
  { id: "usage", label: "Usage" },
  { id: "connections", label: "Connections" },
  { id: "integrations", label: "Integrations" },
  { id: "privacy", label: "Privacy" },
  { id: "vaults", label: "Vaults" },
  { id: "appearance", label: "Appearance" },
  { id: "diagnostics", label: "Diagnostics" },
] as const;

export type SettingsSection = (typeof DESKTOP_SETTINGS_SECTIONS)[number]["id"];

export const sectionLabel = (section: SettingsSection): string =>
  DESKTOP_SETTINGS_SECTIONS.find(({ id }) => id === section)?.label ?? "Settings";
