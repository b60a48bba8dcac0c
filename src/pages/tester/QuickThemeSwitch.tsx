/** Turns the page light or dark. */
import { Moon, Sun } from "lucide-react";
import { IconButton } from "#ui/index.ts";
import { useTheme } from "../../theme/ThemeProvider.tsx";

export function QuickThemeSwitch() {
  const { appearance, setThemeId } = useTheme();
  // The theme to change to, not the present one; label, icon and theme id all follow from it. On a
  // light page it is "dark", which sets "corvane-dark".
  const other = appearance.theme === "light" ? "dark" : "light";
  return (
    <IconButton
      className="quick-theme"
      label={`Switch to ${other} mode`}
      icon={other === "light" ? Sun : Moon}
      onClick={() => setThemeId(`corvane-${other}`)}
    />
  );
}
