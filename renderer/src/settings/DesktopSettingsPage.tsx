/** The settings page: the list of sections at the side, one section at a time. Escape closes it, unless something lies over it. */

import { ArrowLeft } from "lucide-react";
import { type ReactNode, useEffect, useRef } from "react";
import { Button, SvgIcon } from "#ui/index.ts";
import type { PrivacyState } from "../lib/bridge/index.ts";
import { useStepFocus } from "../lib/focus.ts";
import { AppearanceControls } from "./appearance/AppearanceControls.tsx";
import type { DesktopAppearance } from "./appearance/appearance.ts";
import { ConnectionsWorkspace } from "./connections/ConnectionsWorkspace.tsx";
import { DiagnosticsSection } from "./diagnostics/DiagnosticsSection.tsx";
import { IntegrationsPane } from "./integrations/IntegrationsPane.tsx";
import { PrivacyWorkspace } from "./privacy/PrivacyWorkspace.tsx";
import { DESKTOP_SETTINGS_SECTIONS, type SettingsSection, sectionLabel } from "./sections.ts";
import { UsageSection } from "./usage/UsageSection.tsx";
import { RecoveryPhraseBackup } from "./vaults/RecoveryPhraseBackup.tsx";
import { useRecoveryBackedUp } from "./vaults/useRecoveryBackedUp.ts";
import { VaultKeys } from "./vaults/VaultKeys.tsx";

/** What Escape closes by itself. An agent's question has the role of a dialog too, and stands in the page. */
const OVERLAY = ".dialog, .popover";

export interface SettingsPageInput {
  section: SettingsSection;
  onSectionChange(section: SettingsSection): void;
  onClose(): void;
  privacyState: PrivacyState | undefined;
  onPrivacyChanged(state: PrivacyState): void;
  appearance: DesktopAppearance;
  onAppearanceChange(appearance: DesktopAppearance): void;
}

export default function DesktopSettingsPage(input: SettingsPageInput) {
  const { section, onSectionChange, onClose } = input;
  const backedUp = useRecoveryBackedUp();
  const page = useStepFocus<HTMLDivElement>("opened");
  const close = useRef(onClose);
  close.current = onClose;

  // Heard on the way down, while what Escape closes by itself is still open.
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      // An input method's Escape takes back the word that is being composed.
      if (event.key !== "Escape" || event.isComposing || document.querySelector(OVERLAY)) return;
      if ((event.target as Element | null)?.closest?.(".inline-confirm")) return;
      event.preventDefault();
      close.current();
    };
    document.addEventListener("keydown", press, true);
    return () => document.removeEventListener("keydown", press, true);
  }, []);

  const sections: Record<SettingsSection, () => ReactNode> = {
    usage: () => <UsageSection />,
    connections: () => <ConnectionsWorkspace />,
    integrations: () => (
      <IntegrationsPane
        localOnly={input.privacyState?.localPrivateMode === true}
        cloudMode={input.privacyState?.cloudMode}
      />
    ),
    privacy: () => <PrivacyWorkspace state={input.privacyState} onChanged={input.onPrivacyChanged} />,
    vaults: () => (
      <div className="vaults">
        <RecoveryPhraseBackup backedUp={backedUp} />
        <VaultKeys />
      </div>
    ),
    appearance: () => <AppearanceControls value={input.appearance} onChange={input.onAppearanceChange} />,
    diagnostics: () => <DiagnosticsSection />,
  };

  return (
    <div ref={page} className="settings">
      <div className="settings__side">
        <Button variant="quiet" onClick={onClose}>
          <SvgIcon of={ArrowLeft} small /> Back
        </Button>
        <nav aria-label="Settings sections">
          {DESKTOP_SETTINGS_SECTIONS.map(({ id, label }) => (
            <button
              key={id}
              type="button"
              aria-current={id === section ? "page" : undefined}
              onClick={() => onSectionChange(id)}
            >
              {label}
            </button>
          ))}
        </nav>
      </div>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys scroll it */}
      <section key={section} className="settings__section" aria-label={sectionLabel(section)} tabIndex={0}>
        <h1 className="settings__name">{sectionLabel(section)}</h1>
        {sections[section]()}
      </section>
    </div>
  );
}
