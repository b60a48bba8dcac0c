/** One headed part of a drawer. */
import type { ReactNode } from "react";

export function DrawerSection({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="market-section">
      <h3 className="heading">{title}</h3>
      {children}
    </section>
  );
}
