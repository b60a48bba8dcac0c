/** The consent state of the banner: asked once, applied at the start of every page. */
import { useCallback, useEffect, useState } from "react";
import { isFramed } from "../../theme/colorScheme.ts";
import { applyAnalyticsConsent } from "./applyConsent.ts";
import { listMeasurement } from "./measurement.ts";
import { type ConsentChoice, needsConsentPrompt, readConsent, saveConsent, uploadConsent } from "./record.ts";

export function useConsent() {
  const [consent, setConsent] = useState(readConsent);
  // The desktop window's frame has no cookies and reaches no analytics host, so there is nothing to ask.
  const [bannerOpen, setBannerOpen] = useState(
    () => listMeasurement().length > 0 && needsConsentPrompt() && !isFramed(),
  );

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
