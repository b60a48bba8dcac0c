/** The frame of the pages that lead into an account: one bookplate in the middle of an empty desk. */
import type { ReactNode } from "react";
import { type LucideIcon, Notice, SvgIcon } from "#ui/index.ts";
import { BrandLogo } from "./BrandLogo.tsx";

export function EntryPage({
  branded = false,
  children,
  footer,
}: {
  /** With the product's name and line above the plate. */
  branded?: boolean;
  children: ReactNode;
  footer?: ReactNode;
}) {
  return (
    <main className="entry">
      {branded && (
        <header>
          <h1>
            <BrandLogo size="lg" />
          </h1>
          <p className="lead">Your AI tools, one memory</p>
        </header>
      )}
      <section className="plate">{children}</section>
      {footer && <footer className="note">{footer}</footer>}
    </main>
  );
}

/** A heading with its sentence. On a page without the product's name above, it is the page's first heading. */
export function EntryHead({
  title,
  children,
  level = 2,
}: {
  title: ReactNode;
  children?: ReactNode;
  level?: 1 | 2;
}) {
  const Heading = `h${level}` as const;
  return (
    <>
      <Heading className="title">{title}</Heading>
      {children && <p className="lead">{children}</p>}
    </>
  );
}

export const EntryIcon = ({ of }: { of: LucideIcon }) => (
  <span className="entry__icon">
    <SvgIcon of={of} />
  </span>
);

export const EntryError = ({ children }: { children: ReactNode }) =>
  children ? (
    <Notice kind="error" role="alert">
      {children}
    </Notice>
  ) : null;

/** Shown while the keys are worked out, which takes a moment on purpose. */
export const DerivingKeys = ({ active }: { active: boolean }) =>
  active ? (
    <div className="entry__deriving" role="status">
      <span className="note">Securing your keys…</span>
      <progress aria-hidden="true" />
    </div>
  ) : null;
