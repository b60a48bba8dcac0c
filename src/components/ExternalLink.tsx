/** A link to an address that came from outside. One that is not safe to open shows its text alone. */
import type { ReactNode } from "react";
import { isSafeUrl } from "#ui/index.ts";

export function ExternalLink({ href, children }: { href: unknown; children: ReactNode }) {
  if (!isSafeUrl(href)) return children;
  return (
    <a href={href} target="_blank" rel="noopener noreferrer">
      {children}
    </a>
  );
}
