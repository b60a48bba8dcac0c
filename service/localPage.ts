/**
 * The page of whoever runs the service: how to begin, the mails that would have been sent, bug reports, and a parent's consent.
 * Its mails open accounts, so its address carries a key that only the service's log and its data folder tell.
 */
import { timingSafeEqual } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { Hono } from "hono";
import { html, raw } from "hono/html";
import type { ServiceContext } from "./context.ts";
import { Refusal, refuse } from "./errors.ts";
import { createAccounts } from "./services/accounts.ts";
import { createParentalConsent } from "./services/auth/parentalConsent.ts";
import { hashToken, newToken } from "./services/auth/tokens.ts";
import { createBugReports, type StoredBugReport } from "./services/bugReports.ts";
import { createMailbox, type SentMail } from "./services/mailbox.ts";

/** The web app's own look: its page names the style sheet of its build. */
const lookOf = (webFolder: string) =>
  raw(/<link rel="stylesheet"[^<>]*>/.exec(readFileSync(join(webFolder, "index.html"), "utf8"))?.[0] ?? "");

/**
 * Returns the routes together with the path that opens them. The routes know only `/:key`, so the
 * app has to be mounted under `/local` for `path` to lead here.
 */
export function createLocalPage({ config: { webOrigin, webFolder }, use }: ServiceContext) {
  const [accounts, mailbox] = [use(createAccounts), use(createMailbox)];
  const [bugReports, parentalConsent] = [use(createBugReports), use(createParentalConsent)];
  // Made anew with each call, so an address from an earlier start ends in the refusal below.
  const key = newToken();
  const app = new Hono();

  // Registered before the two routes, so it stands before both the page and its form.
  // `timingSafeEqual` throws for buffers of different lengths, and hashes are equally long
  // whatever somebody types as a key. It also takes the same time wherever the two differ.
  app.use("/:key", async (c, next) => {
    if (!timingSafeEqual(Buffer.from(hashToken(c.req.param("key"))), Buffer.from(hashToken(key))))
      throw refuse(
        403,
        "wrong_key",
        "This address is out of date. Open corvane://mails, or the address that the service printed when it started.",
      );
    // The page shows mails with their links, which the browser is not to keep on the disk. Set
    // before the route runs, the header goes into the reply that `c.html` makes.
    c.header("Cache-Control", "no-store");
    return next();
  });

  // A function, not a value, so the text changes with the next load after the first account is
  // made.
  const start = () =>
    accounts.isEmpty()
      ? html`Nobody has an account yet. The first one needs no invitation:
          <a href="${webOrigin}/register">create it now</a>.`
      : html`<a href="${webOrigin}/login">Sign in</a>. Everybody else needs an invitation, which comes to this
          page after <a href="${webOrigin}/request-access">asking for access</a>.`;

  // `html` escapes what is filled in, so a subject such as `<b>Hi</b>` shows its signs instead of
  // turning bold. A mail without a link gets no second paragraph.
  const letter = ({ subject, text, link }: SentMail) => html`
    <p class="as-written"><strong>${subject}</strong><br />${text}</p>
    ${link && html`<p><a href="${link}">${link}</a></p>`}`;
  /** Whoever looks for an invitation here is not to read another one's results unasked: it may be their present. */
  const mail = (sent: SentMail) => html`<hr />
    <p class="note">${new Date(sent.at).toLocaleString("en")} · ${sent.to}</p>
    ${
      sent.isOwn
        ? html`<details>
            <summary>Corvane's news for this person</summary>
            ${letter(sent)}
          </details>`
        : letter(sent)
    }`;

  // Diagnostics and context are merged into one object, in which the context wins where both have
  // a name. A report without context spreads nothing and leaves the words "and conversation" out
  // of the summary.
  const bug = ({ at, email, report }: StoredBugReport) => html`<hr />
    <p class="note">${new Date(at).toLocaleString("en")} · ${email} · ${report.severity.replace("_", " ")}</p>
    <p class="as-written">${report.happened}</p>
    ${report.expected && html`<p class="as-written"><strong>Expected:</strong> ${report.expected}</p>`}
    <details>
      <summary>Diagnostics${report.context && " and conversation"}</summary>
      <pre class="as-written">${JSON.stringify({ ...report.diagnostics, ...report.context }, null, 2)}</pre>
    </details>`;

  // Drawn anew for each request, with the lists and the style sheet's name read at that time, so
  // another build of the web app needs no restart. The theme's script has neither `async` nor
  // `defer`, so it runs before the browser goes on to the content. The form names no action: it
  // posts to the address that the page has, key included.
  const page = (notice = "") => html`<!doctype html>
    <html lang="en">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width" />
        <title>Corvane on this computer</title>
        <link rel="icon" href="/favicon.svg" />
        ${lookOf(webFolder)}
      </head>
      <body>
        <script src="/theme-init.js"></script>
        <main class="page">
          <header class="page-head">
            <h1 class="title">Corvane on this computer</h1>
            <p class="lead">${start()}</p>
          </header>
          <div class="prose">
            <h2 class="title">Mails</h2>
            <p>
              ${
                mailbox.sendsReally
                  ? "This service sends its mails through your mail server."
                  : "This service sends no mail. What it would have sent stands here, the latest first."
              }
            </p>
            ${mailbox.list().map(mail)}
            <h2 class="title">Bug reports</h2>
            <p>What people reported under “Ask Corvane”, the latest first.</p>
            ${bugReports.listLatest().map(bug)}
          </div>
          <form method="post" class="page-head" style="max-inline-size: 28rem; margin-block-start: var(--s-7)">
            <h2 class="title">A parent’s consent</h2>
            <p class="lead">
              Children under 13 get a code when they register. Entering it here allows their account.
            </p>
            ${notice && html`<p role="status"><strong>${notice}</strong></p>`}
            <div class="field">
              <label for="code">Code</label>
              <input class="input" id="code" name="code" required autocomplete="off" />
            </div>
            <button class="button" style="margin-block-start: var(--s-3)">Allow the account</button>
          </form>
        </main>
      </body>
    </html>`;

  app.get("/:key", (c) => c.html(page()));
  app.post("/:key", async (c) => {
    // A form without the field gives the text "undefined", which `accept` then judges as it would
    // a mistyped code.
    const { code } = await c.req.parseBody();
    try {
      return c.html(page(`${parentalConsent.accept(String(code))} can register now.`));
    } catch (failure) {
      // Only a refusal's message is written for the reader and becomes the notice, in a page with
      // the usual status. Other failures go on to whoever handles the app's errors.
      if (!(failure instanceof Refusal)) throw failure;
      return c.html(page(failure.message));
    }
  });

  return { app, path: `/local/${key}` };
}
