/** Switches all outside measurement of this page on or off. */

import { localStore, sessionStore } from "#ui/helpers/storage.ts";
import { ACTIVE_PRIVACY_KEY, COMPOSER_PRIVACY_KEY } from "../api/privacyMode.ts";
import { loadGoogleTag, sendCurrentPageView, setTagConsent } from "./googleTag.ts";
import { optOutProductAnalytics, startProductAnalytics } from "./productAnalytics.ts";

export function privacyModeBlocksAnalytics(): boolean {
  const mode = sessionStore.get(ACTIVE_PRIVACY_KEY) || localStore.get(COMPOSER_PRIVACY_KEY);
  return mode === "private" || mode === "incognito";
}

export function applyAnalyticsConsent(granted: boolean): void {
  const allowed = granted && !privacyModeBlocksAnalytics();
  const added = allowed && loadGoogleTag();
  setTagConsent(allowed);
  // The page is open by now, and its title may be that of a conversation or a memory.
  if (added) sendCurrentPageView("Corvane");
  if (allowed) void startProductAnalytics();
  else optOutProductAnalytics();
}
