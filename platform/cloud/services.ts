/** Everything that the families of endpoints share. */
import type { Database } from "../database.ts";
import type { VendorId } from "../models/vendors.ts";
import { createPeople, type People } from "../people/index.ts";
import { type Accounts, createAccounts } from "./accounts.ts";
import { type Answers, createAnswers } from "./answers.ts";
import { createInvitations, type Invitations } from "./invitations.ts";
import { createLimits, type Limits } from "./limits.ts";
import { createMailbox, type Mailbox } from "./mailbox.ts";
import { createRecords, type Records } from "./records.ts";
import { createSecondFactor, type SecondFactor } from "./secondFactor.ts";
import { createSessions, type Sessions } from "./sessions.ts";
import { createSignIn, type SignIn } from "./signIn.ts";
import { mailInvitation } from "./spaceInvitations.ts";
import { createSpending, type Spending } from "./spending.ts";
import { createOneTimeTokens, type OneTimeTokens } from "./tokens.ts";

/**
 * `db`, `webOrigin` and `webFolder` must be given; the optional ones get their defaults in
 * `createServices`.
 */
export interface ServiceOptions {
  readonly db: Database;
  /** Where the web app is opened. */
  readonly webOrigin: string;
  /** The built web app. */
  readonly webFolder: string;
  /** The desktop window's own origins, which may call the service across sites. */
  readonly desktopOrigins?: readonly string[];
  readonly log?: (line: string) => void;
  /**
   * One clock in milliseconds, as `Date.now` gives it, handed to every service that is created
   * with a time source, so that their expiry times and records agree.
   */
  readonly now?: () => number;
  /** Other addresses for the model vendors, see `originsFromEnvironment`. */
  readonly vendorOrigins?: Partial<Record<VendorId, string>>;
  /** Where settings of other sign-in providers come from. */
  readonly env?: NodeJS.ProcessEnv;
}

/**
 * `Required` removes the question marks, so the endpoint families can use each option without
 * testing for undefined.
 */
export interface Services extends Required<ServiceOptions> {
  readonly accounts: Accounts;
  readonly sessions: Sessions;
  readonly signIn: SignIn;
  readonly secondFactor: SecondFactor;
  readonly invitations: Invitations;
  readonly tokens: OneTimeTokens;
  readonly records: Records;
  readonly mailbox: Mailbox;
  readonly limits: Limits;
  readonly spending: Spending;
  readonly answers: Answers;
  readonly people: People;
}

/**
 * The order of the constants follows their dependencies: `records` comes before `spending`, and
 * `accounts`, `limits`, `mailbox` and `tokens` come before the services that receive them. Moving
 * one above what it needs fails at start.
 */
export function createServices(given: ServiceOptions): Services {
  // Given options win because they are spread last. An option that is present but undefined also
  // overrides its default, so leave it out instead. The default `env` is empty, not the process's
  // own environment.
  const options = { desktopOrigins: [], vendorOrigins: {}, env: {}, log: () => {}, now: Date.now, ...given };
  const { db, webOrigin, desktopOrigins, vendorOrigins, log, now } = options;
  const accounts = createAccounts(db, now);
  const sessions = createSessions(db, now);
  const limits = createLimits(now);
  const mailbox = createMailbox({ db, webOrigin, now, log });
  const records = createRecords(db, now);
  const spending = createSpending(db, records, now);
  const tokens = createOneTimeTokens(db, now);
  // Each service is made once and shared. The second factor and the space invitations, for
  // example, count against the same `limits` object, and `answers` works with the same `records`
  // and `spending` that the endpoints see. A second instance would break that for any service that
  // holds state in memory.
  return {
    ...options,
    accounts,
    sessions,
    signIn: createSignIn({ sessions, framedOrigins: desktopOrigins }),
    secondFactor: createSecondFactor(db, limits, now),
    invitations: createInvitations({ db, now, accounts, mailbox }),
    tokens,
    records,
    mailbox,
    limits,
    spending,
    answers: createAnswers({ records, spending, vendorOrigins, now }),
    people: createPeople({ db, now, sendInvitation: mailInvitation({ accounts, tokens, limits, mailbox }) }),
  };
}
