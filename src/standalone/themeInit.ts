/**
 * Puts the saved theme on the page before anything is drawn, and once in each tab clears the caches of earlier
 * releases. Whatever fails here, the page must still start.
 */
import { modeWithoutChoice } from "../lib/quickTheme.ts";

try {
  const mode = localStorage.getItem("dw_theme") || modeWithoutChoice();
  const theme =
    localStorage.getItem("corvane.themeId") || (mode === "light" ? "corvane-light" : "corvane-dark");
  document.documentElement.setAttribute("data-theme", theme);
  document.body.setAttribute("data-theme", theme);
  if (mode === "light") document.body.classList.add("light");

  const CLEANED = "dw_sw_v2_cleaned";
  // These stay: the worker's shell, without which the app would not open offline, and the entity model's download.
  const OWN_CACHES = /^dw-(shell-|entity-model$)/;
  if (navigator.onLine && sessionStorage.getItem(CLEANED) !== "1" && "caches" in window) {
    sessionStorage.setItem(CLEANED, "1");
    caches
      .keys()
      .then((names) => {
        for (const name of names) if (!OWN_CACHES.test(name)) void caches.delete(name);
      })
      .catch(() => {});
    navigator.serviceWorker
      ?.getRegistrations()
      .then((registrations) => {
        for (const registration of registrations) registration.update().catch(() => {});
      })
      .catch(() => {});
  }
} catch {
  // The page starts in its default look.
}
