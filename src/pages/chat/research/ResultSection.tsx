/** One titled section of a run's result. */
import type { ReactNode } from "react";

export function ResultSection({
  title,
  label,
  level = 2,
  children,
}: {
  title: ReactNode;
  /** Makes the section a named region. */
  label?: string;
  level?: 2 | 3;
  children: ReactNode;
}) {
  const Heading = `h${level}` as const;
  return (
    <section className="research-section" aria-label={label}>
      <Heading className="heading">{title}</Heading>
      {children}
    </section>
  );
}
