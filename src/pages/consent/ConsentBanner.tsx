/** Asks for the cookie and storage choice, and opens again when somebody wants to change it. */
import { useEffect, useState } from "react";
import { Link } from "react-router";
import { Button } from "#ui/index.ts";
import { listMeasurement } from "../../lib/consent/measurement.ts";
import { useConsent } from "../../lib/consent/useConsent.ts";
import { ConsentSwitch } from "./ConsentSwitch.tsx";

/** For pages that are not part of the app's tree. */
export interface ConsentGlobals {
  /**
   * Optional, because both exist only once the banner's effect has run. A caller has to allow for
   * their absence.
   */
  __corvane_open_consent__?: () => void;
  __corvane_deny_all__?: () => void;
}

/**
 * The cast changes the type alone, so this is the real window and an assignment to it is seen by
 * every script on the page.
 */
export const consentGlobals = () => window as unknown as ConsentGlobals;

export function ConsentBanner() {
  const { bannerOpen, openBanner, save, denyAll } = useConsent();
  // Both categories start switched off, so saving an untouched panel refuses both. "Reject all"
  // and "Accept all" go past these switches and leave them where they are.
  const [panelOpen, setPanelOpen] = useState(false);
  const [analytics, setAnalytics] = useState(false);
  const [marketing, setMarketing] = useState(false);
  const [mounted, setMounted] = useState(false);

  // Effects do not run in a server render, so the first output is empty there and in the browser
  // alike, and the banner can appear only in the render after mounting.
  useEffect(() => setMounted(true), []);
  // Stands above the early return, so the functions are also set while the banner is closed. That
  // is when the link on the cookie page needs them to open it again.
  useEffect(() => {
    Object.assign(consentGlobals(), { __corvane_open_consent__: openBanner, __corvane_deny_all__: denyAll });
  }, [openBanner, denyAll]);

  if (!mounted || !bannerOpen) return null;
  // Joins the names as an English list: "Google Analytics" and "PostHog" become "Google Analytics
  // and PostHog". The same text serves the introduction and the note of the analytics switch.
  const services = new Intl.ListFormat("en").format(listMeasurement());
  return (
    <div className="consent" role="dialog" aria-label="Cookie preferences">
      <p>
        We use cookies and local storage to operate the app and, with your consent, to analyse usage with{" "}
        {services}. Reject and we still count the visit anonymously, without cookies.{" "}
        <Link to="/cookies">Cookie details</Link> · <Link to="/privacy-policy">Privacy policy</Link>
      </p>
      {panelOpen && (
        <div>
          <ConsentSwitch
            id="toggle-necessary"
            title="Necessary"
            note="Auth session, preferences. Always active."
            checked
            disabled
          />
          <ConsentSwitch
            id="toggle-analytics"
            title="Analytics"
            note={`${services} — helps us understand feature usage. No personal content.`}
            checked={analytics}
            onChange={setAnalytics}
          />
          <ConsentSwitch
            id="toggle-marketing"
            title="Marketing"
            note="Reserved — no marketing pixels active yet."
            checked={marketing}
            onChange={setMarketing}
          />
        </div>
      )}
      <div className="consent__buttons">
        <Button onClick={denyAll}>Reject all</Button>
        {panelOpen ? (
          <Button onClick={() => save({ analytics, marketing })}>Save preferences</Button>
        ) : (
          <Button onClick={() => setPanelOpen(true)}>Manage preferences</Button>
        )}
        <Button onClick={() => save({ analytics: true, marketing: true })}>Accept all</Button>
      </div>
    </div>
  );
}
