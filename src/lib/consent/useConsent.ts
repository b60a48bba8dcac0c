/** The consent state of the banner: asked once, applied at the start of every page. */
import { useCallback, useEffect, useState } from "react";
import { applyAnalyticsConsent } from "./applyConsent.ts";
import { type ConsentChoice, needsConsentPrompt, readConsent, saveConsent, uploadConsent } from "./record.ts";

export function useConsent() {
  const [consent, setConsent] = useState(readConsent);
  const [bannerOpen, setBannerOpen] = useState(needsConsentPrompt);

  useEffect(() => {
    const stored = readConsent();
    if (stored) applyAnalyticsConsent(stored.analytics);
  }, []);

  const save = useCallback((choice: ConsentChoice) => {
    const record = saveConsent(choice);
    setConsent(record);
    setBannerOpen(false);
    applyAnalyticsConsent(record.analytics);
    uploadConsent(record);
  }, []);

  return {
    consent,
    bannerOpen,
    openBanner: useCallback(() => setBannerOpen(true), []),
    save,
    denyAll: useCallback(() => save({ analytics: false, marketing: false }), [save]),
  };
}
