/** The ways into an account: the providers that the service has a client for, and the form for an email address. */
import type { ReactNode } from "react";
import type { SignInProvider } from "#common/api/account.ts";
import { Disclosure } from "#ui/index.ts";
import { EntryHead } from "../../components/EntryPage.tsx";
import { resolveApiBase } from "../../lib/api/base.ts";

/**
 * Being a Record over SignInProvider, this must have an entry for each provider: a new one does
 * not compile until its label and logo are added, so the lookups below always find something.
 */
const PROVIDERS: Record<SignInProvider, { label: string; logo: ReactNode }> = {
  google: {
    label: "Google",
    logo: (
      <svg className="entry__logo" viewBox="0 0 24 24" aria-hidden="true">
        <path
          fill="#4285f4"
          d="M22.6 12.2c0-.7-.1-1.4-.2-2H12v3.9h5.9a5 5 0 0 1-2.2 3.3v2.7h3.5c2.1-1.9 3.4-4.7 3.4-7.9z"
        />
        <path
          fill="#34a853"
          d="M12 23c3 0 5.5-1 7.3-2.7l-3.6-2.7a6.8 6.8 0 0 1-10-3.5H2v2.8A11 11 0 0 0 12 23z"
        />
        <path fill="#fbbc05" d="M5.8 14.1a6.6 6.6 0 0 1 0-4.2V7H2.2a11 11 0 0 0 0 9.9z" />
        <path
          fill="#ea4335"
          d="M12 5.4c1.6 0 3 .6 4.2 1.6l3.1-3.1A11 11 0 0 0 2.2 7.1l3.6 2.8A6.5 6.5 0 0 1 12 5.4z"
        />
      </svg>
    ),
  },
  github: {
    label: "GitHub",
    logo: (
      <svg className="entry__logo" viewBox="0 0 24 24" aria-hidden="true">
        <path
          fill="currentColor"
          d="M12 .5a11.5 11.5 0 0 0-3.6 22.4c.6.1.8-.2.8-.5v-2c-3.2.7-3.9-1.4-3.9-1.4-.5-1.3-1.3-1.7-1.3-1.7-1-.7.1-.7.1-.7 1.2.1 1.8 1.2 1.8 1.2 1 1.8 2.7 1.3 3.4 1 .1-.8.4-1.3.7-1.6-2.5-.3-5.2-1.3-5.2-5.7 0-1.3.5-2.3 1.2-3.1-.1-.3-.5-1.5.1-3.1 0 0 1-.3 3.2 1.2a11 11 0 0 1 5.8 0c2.2-1.5 3.2-1.2 3.2-1.2.6 1.6.2 2.8.1 3.1.8.8 1.2 1.8 1.2 3.1 0 4.4-2.7 5.4-5.3 5.7.4.4.8 1.1.8 2.1v3.1c0 .3.2.7.8.5A11.5 11.5 0 0 0 12 .5z"
        />
      </svg>
    ),
  },
};

interface WaysInProps {
  title: string;
  /**
   * Undefined is treated like an empty list, so a caller may pass it before it knows the
   * providers. The order of the list is the order of the buttons and of the names in the heading.
   */
  providers: readonly SignInProvider[] | undefined;
  /** Beside providers the form is folded away under this line. */
  summary: string;
  /**
   * Matters beside providers alone, since without them nothing is folded.
   */
  open?: boolean;
  children: ReactNode;
}

/**
 * The form comes in as children and is placed by the number of providers: plainly under the title
 * when there are none, folded below the buttons otherwise. Both providers together read "One click
 * with Google or GitHub", and a single one stands without "or".
 */
export function WaysIn({ title, providers = [], summary, open = false, children }: WaysInProps) {
  if (providers.length === 0)
    return (
      <>
        <EntryHead title={title} />
        {children}
      </>
    );
  // The buttons are ordinary links to the service and not router links, because signing in with a
  // provider means leaving this application. The id becomes the last part of the path, as in
  // "/v1/oauth/github".
  return (
    <>
      <EntryHead title={title}>
        One click with {providers.map((id) => PROVIDERS[id].label).join(" or ")}. Email fallback below.
      </EntryHead>
      <div className="entry__ways">
        {providers.map((id) => (
          <a key={id} className="button" href={`${resolveApiBase()}/v1/oauth/${id}`}>
            {PROVIDERS[id].logo}
            Continue with {PROVIDERS[id].label}
          </a>
        ))}
      </div>
      <Disclosure summary={summary} open={open}>
        {children}
      </Disclosure>
    </>
  );
}
