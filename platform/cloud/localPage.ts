/**
 * The page of whoever runs the service: how to begin, the mails that would have been sent, and a parent's consent.
 * Its mails open accounts, so its address carries a key that only the service's own log tells.
 */
import { timingSafeEqual } from "node:crypto";
import { Hono } from "hono";
import { html } from "hono/html";
import { refuse } from "./family.ts";
import type { Services } from "./services.ts";
import { hashToken, newToken } from "./tokens.ts";

/**
 * Builds a small app with a single address that shows the kept mails and takes consent codes. The
 * check of the key runs before both handlers. GET renders the page, while POST looks up the code,
 * records the consent through invitations and renders the same page with a notice. Each rendering
 * reads the mailbox and the accounts again, so the page has no state of its own beyond the key.
 */
const STYLE = `
  :root { color-scheme: light dark; font: 16px/1.5 system-ui, sans-serif; }
  body { max-width: 44rem; margin: 3rem auto; padding: 0 1.25rem; }
  h1 { font-size: 1.6rem; } h2 { font-size: 1.15rem; margin-top: 2.5rem; }
  article { border-top: 1px solid color-mix(in srgb, currentColor 20%, transparent); padding: 1rem 0; overflow-wrap: anywhere; }
  article p { margin: 0.25rem 0; } small { opacity: 0.75; }
  input, button { font: inherit; padding: 0.4rem 0.75rem; }
`;

export function createLocalPage(services: Services) {
  const { accounts, invitations, mailbox, tokens, webOrigin } = services;
  // Drawn anew on each call, so the address from an earlier start no longer opens the page.
  const key = newToken();
  const app = new Hono();

  app.use("/:key", async (c, next) => {
    // timingSafeEqual throws on inputs of unequal length, so both sides go through hashToken first
    // instead of being compared as they came.
    if (!timingSafeEqual(Buffer.from(hashToken(c.req.param("key"))), Buffer.from(hashToken(key))))
      throw refuse(403, "wrong_key", "Open the address that the service wrote into its log when it started.");
    // Keeps browsers and proxies from storing a page whose links open accounts.
    c.header("Cache-Control", "no-store");
    return next();
  });

  const start = () =>
    accounts.isEmpty()
      ? html`<p>Nobody has an account yet. The first one needs no invitation: <a href="${webOrigin}/register">create it now</a>.</p>`
      : html`<p><a href="${webOrigin}/login">Sign in</a>. Everybody else needs an invitation: it comes by mail, to this page, after
          <a href="${webOrigin}/request-access">asking for access</a>.</p>`;

  // The html tag escapes plain strings, so mail texts and the notice appear as text, while nested
  // html results are inserted as markup. STYLE is escaped too and survives only because it holds
  // no quotes, ampersands or angle brackets; keep it so.
  const page = (notice = "") => html`<!doctype html>
    <html lang="en">
      <head>
        <meta charset="utf-8" />
        <meta name="viewport" content="width=device-width" />
        <title>Corvane on this computer</title>
        <style>${STYLE}</style>
      </head>
      <body>
        <h1>Corvane on this computer</h1>
        ${start()}
        <h2>Mails</h2>
        <p>This service sends no mail. What it would have sent since it started stands here.</p>
        ${mailbox.list().map(
          ({ to, subject, text, link, at }) =>
            html`<article>
              <small>${new Date(at).toLocaleString("en")} · ${to}</small>
              <p><b>${subject}</b></p>
              <p>${text}</p>
              ${link ? html`<p><a href="${link}">${link}</a></p>` : ""}
            </article>`,
        )}
        ${mailbox.list().length === 0 ? html`<p>None yet.</p>` : ""}
        <h2>A parent's consent</h2>
        <p>Children under 13 get a code when they register. Entering it here allows their account.</p>
        ${notice && html`<p role="status"><b>${notice}</b></p>`}
        <form method="post">
          <label>Code <input name="code" required autocomplete="off" /></label>
          <button>Allow the account</button>
        </form>
      </body>
    </html>`;

  app.get("/:key", (c) => c.html(page()));
  // The form names no action, so it posts to the address it stands at, and the key is checked
  // again.
  app.post("/:key", async (c) => {
    const { code } = await c.req.parseBody();
    // An unknown code gives nothing, an old one the word "expired", and a good one the email that
    // was stored with it.
    const asked = tokens.read<{ email: string }>("parental-consent", code);
    if (!asked || asked === "expired") return c.html(page("That code is not valid, or it has expired."));
    // The value was accepted above, but a form field may also be typed as a file, hence String().
    tokens.spend(String(code));
    invitations.giveParentalConsent(asked.email);
    return c.html(page(`${asked.email} can register now.`));
  });

  return { app, path: `/local/${key}` };
}
