/** Runs the theme engine for the whole app, and hands its state to the pages. */
import { createContext, type ReactNode, useContext, useLayoutEffect, useState } from "react";
import { type StoreApi, useStore } from "zustand";
import { createThemeEngine, type ThemeState } from "./themeEngine.ts";

const ThemeContext = createContext<StoreApi<ThemeState> | null>(null);

export function ThemeProvider({ children }: { children: ReactNode }) {
  const [engine] = useState(createThemeEngine);
  useLayoutEffect(() => engine.start(), [engine]);
  return <ThemeContext value={engine.store}>{children}</ThemeContext>;
}

export function useTheme(): ThemeState {
  const store = useContext(ThemeContext);
  if (!store) throw new Error("useTheme must be used inside ThemeProvider");
  return useStore(store);
}
