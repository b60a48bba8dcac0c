/** A button that tells how its save is going. The page shows the failure's text where it belongs. */
import { Button, type ButtonProps } from "./Button.tsx";
import type { Save } from "./hooks/useSave.ts";

export interface SaveButtonProps extends Omit<ButtonProps, "busy"> {
  /** What `useSave` returned. A form that keeps its changes as a draft tells in `isUnsaved` that there are some. */
  save: Pick<Save, "busy" | "saved"> & { isUnsaved?: boolean };
  busyLabel?: string;
  savedLabel?: string;
}

export function SaveButton({
  save,
  busyLabel = "Saving...",
  savedLabel = "Saved!",
  children = "Save",
  ...button
}: SaveButtonProps) {
  return (
    <div className="row">
      <Button variant="primary" aria-live="polite" {...button} busy={save.busy && busyLabel}>
        {save.saved ? savedLabel : children}
      </Button>
      {save.isUnsaved && !save.busy && <span className="note">Not saved yet.</span>}
    </div>
  );
}
