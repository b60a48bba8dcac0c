/** A setting's label and hint on the left, its control on the right. */
import type { ReactNode } from "react";

export function SettingsRow({
  label,
  hint,
  children,
}: {
  label: ReactNode;
  hint?: ReactNode;
  children?: ReactNode;
}) {
  return (
    <div className="settings-row">
      <div className="settings-row__label">
        <strong>{label}</strong>
        {hint && <div className="note">{hint}</div>}
      </div>
      <div className="row settings-row__control">{children}</div>
    </div>
  );
}
