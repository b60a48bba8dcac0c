/** A panel whose values stay in this browser: it opens with what is stored, and writes only on "Save". */
import { type ReactNode, useState } from "react";
import { Link } from "react-router";
import { Notice, SaveButton, useFlash } from "#ui/index.ts";
import { useUnsavedChanges } from "../../../lib/drafts/unsaved.ts";
import { ErrorLine, SettingsPage } from "../parts/index.ts";
import { LOCAL_ONLY_NOTE, STORAGE_REFUSED } from "../parts/texts.ts";
import { loadUserPreferences, saveUserPreferences } from "./userPreferences.ts";

export function LocalPanel<Value extends object>({
  title,
  subtitle,
  storageKey,
  defaults,
  working,
  children,
}: {
  title: string;
  subtitle: string;
  storageKey: string;
  defaults: Value;
  /** The setting that does act, and where it is. */
  working: { label: string; path: string };
  children(value: Value, change: (fields: Partial<Value>) => void): ReactNode;
}) {
  /** Only what was changed, so that a save leaves what another tab has stored meanwhile. */
  const [changed, setChanged] = useState<Partial<Value>>({});
  const readStored = (): Value => ({ ...defaults, ...Object(loadUserPreferences()[storageKey]) });
  const [stored, setStored] = useState(readStored);
  const value = { ...stored, ...changed };
  const isUnsaved = Object.keys(changed).length > 0;
  useUnsavedChanges(isUnsaved);
  const [saved, setSaved] = useFlash(2000);
  const [error, setError] = useState("");

  const change = (fields: Partial<Value>) => {
    setChanged({ ...changed, ...fields });
    setSaved(false);
  };
  const save = () => {
    const next = { ...readStored(), ...changed };
    const isStored = storageKey in saveUserPreferences({ [storageKey]: next });
    setSaved(isStored);
    setError(isStored ? "" : STORAGE_REFUSED);
    if (!isStored) return;
    setStored(next);
    setChanged({});
  };

  return (
    <SettingsPage title={title} subtitle={subtitle}>
      <Notice>
        {LOCAL_ONLY_NOTE} The setting that does is <Link to={working.path}>{working.label}</Link>.
      </Notice>
      {children(value, change)}
      <ErrorLine text={error} />
      <SaveButton save={{ busy: false, saved, isUnsaved }} savedLabel="✓ Saved" onClick={save} />
    </SettingsPage>
  );
}
