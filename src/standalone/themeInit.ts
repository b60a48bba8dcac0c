/**
 * Puts the saved theme on the page before anything is drawn, and once in each tab clears the caches of earlier
 * releases. Whatever fails here, the page must still start.
 */
import { modeWithoutChoice } from "../theme/colorScheme.ts";
import { customThemeVariables, findCustomTheme, wearScheme } from "../theme/customThemes.ts";
import { THEME_KEYS } from "../theme/keys.ts";
import { explainOldBrowser } from "./oldBrowser.ts";

declare const __VERSION__: string;

function showStoredTheme(): void {
  const root = document.documentElement;
  const mode = localStorage.getItem(THEME_KEYS.mode) || modeWithoutChoice();
  const themeId =
    localStorage.getItem(THEME_KEYS.themeId) || (mode === "light" ? "corvane-light" : "corvane-dark");
  root.dataset.theme = themeId;
  document.body.dataset.theme = themeId;
  if (mode === "light") document.body.classList.add("light");
  wearScheme(root, themeId);
  for (const [name, value] of Object.entries(customThemeVariables(findCustomTheme(themeId)))) {
    root.style.setProperty(name, value);
  }
}

/** This release's cache is the offline copy, and caches of other names hold downloads: both stay. */
async function purgeEarlierReleases(): Promise<void> {
  const CLEANED = "dw_sw_v2_cleaned";
  if (!navigator.onLine || sessionStorage.getItem(CLEANED) === "1" || !("caches" in window)) return;
  sessionStorage.setItem(CLEANED, "1");
  const registrations = (await navigator.serviceWorker?.getRegistrations()) ?? [];
  // This script may be an earlier release's itself, while a newer one waits with its cache.
  const isLatest = registrations.every(({ installing, waiting }) => !installing && !waiting);
  for (const name of isLatest ? await caches.keys() : []) {
    if (name.startsWith("dw-shell-") && name !== `dw-shell-${__VERSION__}`) void caches.delete(name);
  }
  await Promise.all(registrations.map((registration) => registration.update()));
}

try {
  showStoredTheme();
} catch {
  // The page starts in its default look.
}
explainOldBrowser();
purgeEarlierReleases().catch(() => {});
