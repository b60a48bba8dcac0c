/**
 * The tester programme: applications and accepted agreements. Nobody reviews applications here, so whoever may take
 * part is invited at once.
 */
import { createHash, randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { Hono } from "hono";
import { emailIn } from "../accounts.ts";
import { type Body, bodyOf, type CreateFamily, refuse, type SignedIn, textIn } from "../family.ts";

/**
 * The version and the file name belong together. An acceptance must name this very version, so
 * raising it turns away pages that still show the older one.
 */
const VERSION = "v1.1";
const DOCUMENT = "/tester-supplement-v1.1.html";

/**
 * Only a literal `true` counts as a confirmation: a missing field, the text "true" and the number
 * 1 are all refused.
 */
const mustHold = (body: Body, fields: readonly string[]) => {
  if (fields.some((field) => body[field] !== true))
    throw refuse(400, "incomplete", "Every confirmation is needed to take part.");
};

const createTesterRoutes: CreateFamily = (services) => {
  const { db, webFolder, accounts, invitations, tokens, limits, mailbox, records, secondFactor, now } =
    services;
  // The email is the key, so an address has at most one application. The table must exist before
  // the signup route prepares its insert.
  db.exec(
    "CREATE TABLE IF NOT EXISTS tester_applications (email TEXT PRIMARY KEY, application TEXT NOT NULL, at INTEGER NOT NULL) STRICT",
  );
  const open = new Hono();
  const signedIn = new Hono<SignedIn>();
  // Reads the file again on each call, so the text that is shown and the text that is hashed both
  // follow a replaced file without a restart.
  const supplement = () => readFile(join(webFolder, DOCUMENT), "utf8");

  signedIn.get("/api/tester/supplement", async (c) =>
    c.json({ html: await supplement(), docUrl: DOCUMENT, versionLabel: VERSION }),
  );

  signedIn.post("/api/tester/accept", async (c) => {
    const body = await bodyOf(c);
    // Called for its check alone; the name itself is stored below as part of the body.
    textIn(body, "legalName", 200);
    // Three confirmations are needed, and `apiKeyAck` as a fourth if the tester says they have
    // their own API key.
    mustHold(body, ["dataAck", "ageConfirmed", "scrolledToEnd", ...(body.hasOwnApiKey ? ["apiKeyAck"] : [])]);
    // The digest is lowercase hex over the same text that the supplement route returns as `html`,
    // so the page can compute it from what it has shown. An uppercase digest would not match.
    const current = createHash("sha256")
      .update(await supplement())
      .digest("hex");
    if (body.contentSha256 !== current || body.documentVersion !== VERSION)
      throw refuse(409, "document_changed", "The agreement has changed. Reload to read the current version.");
    const { id: accountId, email } = c.var.account;
    const id = randomUUID();
    // `email` and `acceptedAt` follow the spread so that values of the same name in the request
    // cannot replace them. The random id makes each acceptance a record of its own.
    records.put(
      accountId,
      "tester-agreement",
      { ...body, email, acceptedAt: new Date(now()).toISOString() },
      id,
    );
    // The link lasts 43,200 minutes, which is 30 days.
    mailbox.send({
      to: email,
      subject: "Your copy of the tester agreement",
      text: `You have accepted version ${VERSION}. Open this link to confirm that this address is yours.`,
      path: `/tester-confirm?id=${tokens.issue("verify-email", { accountId }, { minutes: 43_200, accountId })}`,
    });
    return c.json({});
  });

  open.get("/api/tester/confirm", (c) => {
    // The account comes from the token alone, because the link may be opened in a browser that is
    // not signed in. Expired and unreadable links get the same answer.
    const issued = tokens.read<{ accountId: string }>("verify-email", c.req.query("id"));
    if (!issued || issued === "expired") throw refuse(400, "invalid_link", "This link is not valid.");
    accounts.setVerified(issued.accountId);
    return c.json({});
  });

  open.post("/api/tester/signup", async (c) => {
    const body = await bodyOf(c);
    const email = emailIn(body);
    textIn(body, "legalName", 200);
    mustHold(body, ["isAdult", "notSanctioned", "agreedTerms", "dataAck", "voluntaryAck"]);
    // Counted per address, and placed before the insert and the mails so that reaching the limit
    // stops both.
    limits.take(`application ${email}`, 5, 15);
    // A second application from the same address replaces the first. The values are bound by
    // position and must follow the table's column order.
    db.prepare("INSERT OR REPLACE INTO tester_applications VALUES (?, ?, ?)").run(
      email,
      JSON.stringify(body),
      now(),
    );

    const account = accounts.find(email);
    if (!account) {
      invitations.invite(email);
      return c.json({});
    }
    const accountId = account.id;
    // A link alone must not stand in for two factors.
    const path = secondFactor.isOn(accountId)
      ? "/login"
      : `/magic-login/${tokens.issue("magic-login", { accountId }, { minutes: 30, accountId })}`;
    // The link goes to the mailbox and not into the reply, since the caller has not shown that the
    // address is theirs.
    mailbox.send({
      to: email,
      subject: "You already have an account",
      text: "This link signs you in.",
      path,
    });
    return c.json({
      alreadyApproved: true,
      message: "You already have an account — check your email for a link that signs you in.",
    });
  });

  return { open, signedIn };
};
export default createTesterRoutes;
