/** Keeps the look of all open tabs the same: what one of them chooses, the others put on. */
import { type ReactNode, useEffect } from "react";
import { readQuickThemeMode, setQuickTheme, THEME_MODE_KEY } from "../lib/quickTheme.ts";

export function ThemeProvider({ children }: { children: ReactNode }) {
  useEffect(() => {
    const follow = (event: StorageEvent) => {
      if (event.key === THEME_MODE_KEY) setQuickTheme(readQuickThemeMode());
    };
    window.addEventListener("storage", follow);
    return () => window.removeEventListener("storage", follow);
  }, []);
  return children;
}
