/** A titled group of settings, parted from the one before it by a hairline. */
import type { ReactNode } from "react";
import { CardHeader } from "#ui/index.ts";

export function SettingsCard({
  title,
  hint,
  actions,
  children,
}: {
  title: ReactNode;
  hint?: ReactNode;
  actions?: ReactNode;
  children?: ReactNode;
}) {
  return (
    <section className="settings-card">
      <CardHeader level={2} title={title} actions={actions} />
      {hint && <p className="settings-card__text">{hint}</p>}
      {children}
    </section>
  );
}
