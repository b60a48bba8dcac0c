/** The account's three privacy choices: what is stored, what vendors get, and who can read it. */
import { Fragment } from "react";
import { Link } from "react-router";
import { useLoad } from "#ui/index.ts";
import { config } from "../../lib/config.ts";
import { useUserMode } from "../../lib/preferences/userMode.tsx";
import { loadPreferences } from "./api.ts";
import { AccountDataPointer, SettingsCard, SettingsPage, WhenLoaded } from "./parts/index.ts";
import { EncryptionModeSelector } from "./privacy/EncryptionModeSelector.tsx";
import { PrivacyChoices } from "./privacy/PrivacyChoices.tsx";

/**
 * Puts the account's privacy choices, its encryption mode and links to related pages on one page.
 * The choices are loaded from the server and appear once they have arrived, while the other cards
 * don't depend on that request. The encryption selector gets no props from here and so stands
 * apart from the loaded preferences. The pairs below are names and paths for the footer, which
 * uses the path as the React key, so no path may occur twice.
 */
const LEGAL_PAGES = [
  ["Terms of Service", "/terms"],
  ["Privacy policy", "/privacy-policy"],
  ["Refund policy", "/refunds"],
  ["Cookie policy", "/cookies"],
];

/**
 * The footer writes its separator before each link but the first, so four pages get three dots.
 * The links open in a new tab, which leaves the settings page as it was.
 */
export default function PrivacyPage() {
  // `WhenLoaded` wraps `PrivacyChoices` alone, so `stored` is present when that form first
  // renders, and a slow or failed load doesn't hide the rest of the page.
  const preferences = useLoad(loadPreferences);
  // Decides only whether the card with the link to the audit log is shown; it has no effect on the
  // choices or the encryption mode.
  const { showAdvanced } = useUserMode();
  return (
    <SettingsPage
      title="Privacy"
      subtitle="Control what Corvane stores, what gets sent to AI vendors, and how your data is used. All modes encrypt conversations at rest. These are defaults you can override per conversation."
    >
      <WhenLoaded query={preferences} what="your privacy settings">
        {(stored) => <PrivacyChoices stored={stored} />}
      </WhenLoaded>
      <SettingsCard
        title="What Corvane knows about you"
        hint="Your personal context, imported memories, and conversation summaries."
      >
        <p>
          <Link to="/app/memory">View and manage memory</Link>
        </p>
      </SettingsCard>
      <SettingsCard
        title="Encryption mode"
        hint="Choose whether Corvane can read your conversations or only you can, using a passphrase you set."
      >
        <EncryptionModeSelector />
      </SettingsCard>
      <SettingsCard title="Encryption and data residency">
        <p className="settings-card__text">
          All conversation data is encrypted at rest using AES-256-GCM with per-user keys, apart from titles.
          A chat's title is the beginning of its first question. In Smart mode, keys are managed by Corvane.
          In Private mode, your device-side key is used and Corvane cannot read the stored plaintext. While
          the encryption mode above is Private, that key encrypts Smart conversations too, with their titles.
        </p>
        <p className="settings-card__text">{config.dataLocation}</p>
        <p className="settings-card__text">
          Incognito mode conversations are never persisted — each chat session is ephemeral.
        </p>
      </SettingsCard>
      {showAdvanced && (
        <SettingsCard
          title="Audit log"
          hint="A record of every data access, export, and deletion request on your account."
        >
          <p>
            <Link to="/app/activity">View audit log</Link>
          </p>
        </SettingsCard>
      )}
      <footer className="stack settings-divided">
        <AccountDataPointer />
        <p className="note">
          {LEGAL_PAGES.map(([name, path], at) => (
            <Fragment key={path}>
              {at > 0 && " · "}
              <a href={path} target="_blank" rel="noopener noreferrer">
                {name}
              </a>
            </Fragment>
          ))}
        </p>
      </footer>
    </SettingsPage>
  );
}
