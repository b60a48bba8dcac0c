/** Puts on the look that an artifact brings. Every place that installs or applies one uses this, so that it stays on. */
import { addInstalledTheme } from "./installedTheme.ts";
import { useTheme } from "./ThemeProvider.tsx";

/** The function keeps the look among this browser's themes, wears it, and fails when the browser refused to store it. */
export function useInstalledTheme(): (body: Readonly<Record<string, unknown>>) => void {
  const { wearNewTheme } = useTheme();
  return (body) => {
    const id = addInstalledTheme(body);
    if (!id) throw new Error("This browser refused to store the theme.");
    wearNewTheme(id);
  };
}
