/** A part of a page under its own heading. */
import type { ReactNode } from "react";
import { CardHeader } from "#ui/index.ts";

export function Section({ title, note, children }: { title: string; note?: ReactNode; children: ReactNode }) {
  return (
    <section className="flow" aria-label={title}>
      <CardHeader level={2} title={title} note={note} />
      {children}
    </section>
  );
}
