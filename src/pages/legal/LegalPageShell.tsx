/** The frame and the pieces of the four legal documents. Their wording is a sample that the operator replaces. */
import "./legal.css";
import { type ReactNode, useEffect } from "react";
import { Link } from "react-router";
import { Notice } from "#ui/index.ts";
import { config } from "../../lib/config.ts";
import { useScrollToFragment } from "../../lib/useScrollToFragment.ts";
import { useTranslatablePage } from "../../lib/useTranslatablePage.ts";

/**
 * Shared by the footer and TesterSupplementLink, so both move together. It names an HTML file, not
 * a route, hence the plain anchors instead of Link.
 */
const TESTER_SUPPLEMENT = "/tester-supplement-v1.1.html";

/**
 * The order here is the order in the footer, and each path doubles as the React key, so it must be
 * unique.
 */
const DOCUMENTS = [
  ["Terms of Service", "/terms"],
  ["Privacy Policy", "/privacy-policy"],
  ["DPA", "/dpa"],
  ["Refund Policy", "/refunds"],
  ["Cookie Policy", "/cookies"],
] as const;

export function LegalPageShell({
  title,
  lastUpdated = "October 16, 2026 — v2026-10-16",
  children,
}: {
  title: string;
  /**
   * A page that passes nothing shows the shared default, so changing that default changes the
   * version line of all such pages.
   */
  lastUpdated?: string;
  children: ReactNode;
}) {
  // Effects run in the order they are declared. Keep this one before useScrollToFragment, or the
  // jump to the top could undo a scroll to a linked section.
  useEffect(() => {
    document.title = `${title} — Corvane`;
    // The links to the other documents stand at the end of this one.
    document.documentElement.scrollTop = 0;
  }, [title]);
  useScrollToFragment();
  useTranslatablePage();
  return (
    <div className="page legal">
      <main>
        <Link to="/app">← Back to app</Link>
        <header className="page-head">
          <h1 className="title">{title}</h1>
          <p className="legal__version">Last updated: {lastUpdated}</p>
        </header>
        <Notice kind="warning" title="This is a sample text.">
          It describes the software as it is delivered and is no legal advice. Whoever operates this service
          must have it checked and replace it with their own.
        </Notice>
        <div className="prose">{children}</div>
      </main>
      <footer className="row">
        {DOCUMENTS.map(([label, path]) => (
          <Link key={path} to={path}>
            {label}
          </Link>
        ))}
        <a href={TESTER_SUPPLEMENT}>Tester Supplement (v1.1)</a>
      </footer>
    </div>
  );
}

export const LegalSection = ({
  heading,
  id,
  children,
}: {
  heading: string;
  /**
   * Becomes the target of a link with a fragment, as in "/privacy-policy#subprocessors".
   */
  id?: string;
  children: ReactNode;
}) => (
  <section className="prose" id={id}>
    <h2 className="heading">{heading}</h2>
    {children}
  </section>
);

/** A list whose items begin with a bold caption. */
export const CaptionedList = ({ items }: { items: Record<string, ReactNode> }) => (
  <ul>
    {Object.entries(items).map(([caption, text]) => (
      <li key={caption}>
        <strong>{caption}:</strong> {text}
      </li>
    ))}
  </ul>
);

/**
 * The role picks the config field, so "dpo" reads config.dpoEmail. Without an address it returns a
 * phrase that still completes a sentence such as "write to …".
 */
export function Contact({ to }: { to: "legal" | "privacy" | "dpo" | "security" | "support" }) {
  const address = config[`${to}Email`];
  if (!address) return "whoever runs this service";
  return <a href={`mailto:${address}`}>{address}</a>;
}

export const TesterSupplementLink = () => <a href={TESTER_SUPPLEMENT}>tester supplement</a>;

/**
 * Opens in a new tab, which gets neither a handle on this window nor a referrer.
 */
export const CaptureProvenanceLink = () => (
  <a href={config.captureProvenanceUrl} target="_blank" rel="noopener noreferrer">
    capture-provenance specification
  </a>
);
