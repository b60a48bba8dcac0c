/**
 * The tester programme: applications and accepted agreements. On the user's own computer whoever may take part is
 * invited at once; where strangers reach the service, an operator decides.
 */

import { randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { testerApi } from "#common/api/tester.ts";
import { htmlToText } from "#common/imports/htmlToText.ts";
import { migrate } from "#node/database.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { isPublicOrigin } from "../../../deployment.ts";
import { refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAccountExport } from "../../../services/accountExport.ts";
import { createAccounts } from "../../../services/accounts.ts";
import { createAccessRequests } from "../../../services/auth/accessRequests.ts";
import { createAskedMails } from "../../../services/auth/askedMails.ts";
import { createInvitations } from "../../../services/auth/invitations.ts";
import { createSecondFactor } from "../../../services/auth/secondFactor.ts";
import { createOneTimeTokens } from "../../../services/auth/tokens.ts";
import { createVerification } from "../../../services/auth/verification.ts";
import { createMailbox } from "../../../services/mailbox.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";
import { createRecords } from "../../../services/records.ts";

/**
 * A signer must send this label back exactly, and the mail names it too. DOCUMENT carries the same
 * version and is both the file's name below the web folder and the URL that clients get, so a new
 * edition changes the two together.
 */
const VERSION = "v1.1";
const ACCEPTED_AN_HOUR = 10;
const DOCUMENT = "/tester-supplement-v1.1.html";

export default defineRoutes(testerApi, ({ db, now, config, use }) => {
  const [accounts, invitations, secondFactor] = [
    use(createAccounts),
    use(createInvitations),
    use(createSecondFactor),
  ];
  const accessRequests = use(createAccessRequests);
  // The triggers hang on accounts and access_requests, so both tables must exist by now: SQLite
  // refuses a trigger on a missing table. The second one spares an application whose address is
  // invited or has an account, so whoever approves a request has to write the invitation before
  // the request's row goes.
  migrate(db, "tester-applications", [
    "CREATE TABLE IF NOT EXISTS tester_applications (email TEXT PRIMARY KEY, application TEXT NOT NULL, at INTEGER NOT NULL) STRICT",
    `CREATE TRIGGER tester_application_of_account AFTER DELETE ON accounts BEGIN
      DELETE FROM tester_applications WHERE email = old.email;
    END`,
    // With a request that was declined, or made room, goes what it brought along.
    `CREATE TRIGGER tester_application_of_request AFTER DELETE ON access_requests
      WHEN NOT EXISTS (SELECT 1 FROM invitations WHERE email = old.email)
        AND NOT EXISTS (SELECT 1 FROM accounts WHERE email = old.email) BEGIN
      DELETE FROM tester_applications WHERE email = old.email;
    END`,
  ]);
  const selectApplication = db
    .prepare<[string], string>("SELECT application FROM tester_applications WHERE email = ?")
    .pluck();
  // An account without an application exports null: the query then yields undefined, and the text
  // "null" is parsed in its place.
  use(createAccountExport).add((accountId) => ({
    tester_application: JSON.parse(selectApplication.get(accounts.get(accountId).email) ?? "null"),
  }));
  const countAskedMail = use(createAskedMails);
  const [tokens, limits] = [use(createOneTimeTokens), use(createRateLimits)];
  const [mailbox, records, verification] = [use(createMailbox), use(createRecords), use(createVerification)];
  // Read anew at each call, so the text that is shown, hashed and mailed is the one that lies in
  // the web folder at that moment.
  const supplement = () => readFile(join(config.webFolder, DOCUMENT), "utf8");

  return {
    "GET /api/tester/supplement": async () => ({
      html: await supplement(),
      docUrl: DOCUMENT,
      versionLabel: VERSION,
    }),

    "POST /api/tester/accept": async ({ account: { id: accountId, email }, body }) => {
      // Counted for each account and before the file is read, so that refused attempts use up the
      // ten as well.
      limits.take(`agreement ${accountId}`, ACCEPTED_AN_HOUR, 60);
      const agreement = await supplement();
      // The client proves which text it showed by sending the SHA-256 of the html it got. The
      // digest catches an edit that left the version label alone, and nothing is stored or mailed
      // on a mismatch.
      if (body.contentSha256 !== sha256Hex(agreement) || body.documentVersion !== VERSION)
        throw refuse(
          409,
          "document_changed",
          "The agreement has changed. Reload to read the current version.",
        );
      const id = randomUUID();
      // The body is spread first, so the account's own address and the server's time win over
      // fields of the same name that a client sends.
      records.put(
        accountId,
        "tester-agreement",
        { ...body, email, acceptedAt: new Date(now()).toISOString() },
        id,
      );
      // The link lives 43,200 minutes, which is 30 days. Its token has the purpose "verify-email",
      // the one under which the confirm route reads it.
      mailbox.send({
        to: email,
        subject: "Your copy of the tester agreement",
        text: [
          `You have accepted version ${VERSION}, which stands below. The link at the end confirms that this address is yours.`,
          htmlToText(agreement),
        ].join("\n\n"),
        path: `/tester-confirm?id=${tokens.issue("verify-email", { accountId }, { minutes: 43_200, accountId })}`,
      });
      return {};
    },

    "GET /api/tester/confirm": ({ account, query }) => {
      const issued = tokens.read<{ accountId: string }>("verify-email", query.id);
      // An unknown and an expired token get the same answer.
      if (!issued || issued === "expired") throw refuse(400, "invalid_link", "This link is not valid.");
      verification.confirm(issued.accountId, account);
      return {};
    },

    "POST /api/tester/signup": ({ body, c }) => {
      const { email } = body;
      // Counted before the account is looked up, so known and unknown addresses use up the same
      // allowance.
      countAskedMail(c, email);
      const account = accounts.find(email);
      // Three facts must meet: no account, a public origin and no invitation. An invited stranger
      // on a public origin passes on to sendLink, and on a private origin nobody waits.
      const mustWait = !account && isPublicOrigin(config.webOrigin) && !invitations.isInvited(email);
      // What strangers send is stored only as far as their requests are taken, and never in the place of what a member
      // has declared.
      if (mustWait) accessRequests.ask(email, body.legalName);
      // The address is the key, so a second application without an account replaces the first.
      if (!account)
        db.prepare("INSERT OR REPLACE INTO tester_applications VALUES (?, ?, ?)").run(
          email,
          JSON.stringify(body),
          now(),
        );
      if (mustWait)
        return {
          message: `Whoever runs this service decides on your request. If you are let in, you get a mail at ${email}.`,
        };
      if (!account) {
        // Whoever gets here on a public origin is invited already, for the others have returned
        // above. The link goes by mail and canRegister stays out of the answer, since only the
        // mailbox's owner may go on.
        if (isPublicOrigin(config.webOrigin)) {
          invitations.sendLink(email);
          return {
            alreadyApproved: true,
            message: `You are invited. Open the link in the mail that we have sent to ${email} to create your account.`,
          };
        }
        invitations.invite(email);
        return {
          alreadyApproved: true,
          canRegister: true,
          message: "You are approved. Create your account now, with this email address.",
        };
      }
      const accountId = account.id;
      // A link alone must not stand in for two factors, nor lead into an account that a stranger may have registered.
      const needsPassword = secondFactor.isOn(accountId) || account.email_verified_at === null;
      // The magic link lives 30 minutes. With a second factor on, or an address never verified, no
      // such token is issued at all and the mail leads to the login page.
      const path = needsPassword
        ? "/login"
        : `/magic-login/${tokens.issue("magic-login", { accountId }, { minutes: 30, accountId })}`;
      mailbox.send({
        to: email,
        subject: "You already have an account",
        text: needsPassword
          ? "Sign in with your password, or ask for a new one there."
          : "This link signs you in.",
        path,
      });
      return {
        alreadyApproved: true,
        message: "You already have an account — check your email for a link that signs you in.",
      };
    },
  };
});
