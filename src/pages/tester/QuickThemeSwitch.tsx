/** Turns the page light or dark. */
import { Moon, Sun } from "lucide-react";
import { useState } from "react";
import { IconButton } from "../../../ui/index.ts";
import { readQuickThemeMode, setQuickTheme } from "../../lib/quickTheme.ts";

export function QuickThemeSwitch() {
  const [mode, setMode] = useState(readQuickThemeMode);
  const other = mode === "dark" ? "light" : "dark";
  const change = () => {
    setQuickTheme(other);
    setMode(other);
  };
  return (
    <IconButton
      className="quick-theme"
      label={`Switch to ${other} mode`}
      icon={other === "light" ? Sun : Moon}
      onClick={change}
    />
  );
}
