/** Registering, signing in and out, and renewing a session. */
import { Hono } from "hono";
import { cutText } from "../../../common/normalise.ts";
import { emailIn, passwordProofIn } from "../accounts.ts";
import { bodyOf, type CreateFamily, refuse } from "../family.ts";
import { sendVerification } from "../verification.ts";

/** Younger people need a parent's word. */
const AGE_OF_CONSENT = 13;

/**
 * Counts full years in UTC, which fits a date without a time because that is read as UTC too.
 * Month times 32 plus day puts the days of a year in order, as no month has more than 31. Born on
 * 15 June 13 years ago, somebody has 175 against 174 on 14 June and is still 12; a day later both
 * are 175 and the age is 13.
 */
function ageOn(now: number, birth: string): number {
  const [date, born] = [new Date(now), new Date(birth)];
  const hadBirthday =
    date.getUTCMonth() * 32 + date.getUTCDate() >= born.getUTCMonth() * 32 + born.getUTCDate();
  return date.getUTCFullYear() - born.getUTCFullYear() - (hadBirthday ? 0 : 1);
}

const createSignInRoutes: CreateFamily = (services) => {
  const { accounts, sessions, secondFactor, signIn, invitations, tokens, limits, answers, now } = services;
  const open = new Hono();

  open.get("/v1/corvane/site-config", (c) => c.json({ invite_only: invitations.areNeeded() }));

  open.get("/v1/auth/salt", (c) => {
    limits.take("salt", 60);
    const account = accounts.find(c.req.query("email") ?? "");
    if (!account) throw refuse(404, "not_found", "Not found");
    return c.json({ argon2Salt: account.argon2_salt });
  });

  open.post("/v1/auth/login", async (c) => {
    const body = await bodyOf(c);
    const email = emailIn(body);
    // Counted before the password is looked at, so wrong attempts use up the limit too.
    limits.take(`login ${email}`, 10);
    const account = accounts.find(email);
    if (!account) throw refuse(404, "not_found", "Account not found");
    if (!accounts.proves(account, body.authKeyHex))
      throw refuse(401, "invalid_credentials", "Invalid email or password");
    // Comes after the password check, so only somebody who knows the password learns that a second
    // factor is on.
    if (secondFactor.isOn(account.id)) {
      const code = cutText(body.totp_code, 64);
      // No session starts here. The client repeats the whole login with totp_code added.
      if (code === "") return c.json({ requires_2fa: true });
      if (!secondFactor.accepts(account.id, code))
        throw refuse(401, "invalid_code", "Invalid or expired code");
    }
    return c.json(signIn.enter(c, account, body));
  });

  /** A child's account waits until a parent has entered the code on the service's own page. */
  function checkConsent(email: string, dateOfBirth: string): boolean {
    // False means no child: an adult, or no date given. True means a child with a parent's
    // consent. A child without it gets no return value but a 403 with a token for the consent
    // page.
    if (dateOfBirth === "" || ageOn(now(), dateOfBirth) >= AGE_OF_CONSENT) return false;
    if (invitations.hasParentalConsent(email)) return true;
    const consent_token = tokens.issue("parental-consent", { email }, { minutes: 30 });
    throw refuse(403, "parental_consent_required", "A parent has to agree first.", { consent_token });
  }

  open.post("/v1/auth/register", async (c) => {
    const body = await bodyOf(c);
    const email = emailIn(body);
    const password = passwordProofIn(body, "authKeyHex", "argon2Salt");
    const dateOfBirth = cutText(body.date_of_birth, 10);
    // Written as a negation so that an unreadable date is refused as well: it parses to NaN, and
    // no comparison with NaN is true. A date in the future fails in the same way.
    if (dateOfBirth && !(Date.parse(dateOfBirth) <= now()))
      throw refuse(400, "invalid_request", "The date of birth is not valid.");
    limits.take("register", 20);
    // Invitation, existing account and consent are all checked before create, so a refused
    // registration leaves no account behind. The consent token is issued only for an address that
    // is still free.
    invitations.check(email);
    if (accounts.find(email)) throw refuse(409, "conflict", "Conflict");
    const isChild = checkConsent(email, dateOfBirth);
    const account = accounts.create({ email, password, isChild, dateOfBirth: dateOfBirth || undefined });
    sendVerification(services, account);
    return c.json(signIn.enter(c, account, body));
  });

  open.post("/v1/auth/refresh", async (c) => {
    const given = (await bodyOf(c)).refreshToken;
    // A token in the body wins over the cookie, and the reply takes the same way back: as JSON for
    // the one, as cookies for the other.
    const token = typeof given === "string" ? given : signIn.refreshTokenOf(c);
    if (!token) throw refuse(400, "missing_cookie", "There is no session to renew.");
    const session = sessions.findByRefresh(token);
    // Has to come before renew, so that a request over the limit does not renew the session.
    if (session) limits.take(`refresh ${session.id}`, 30);
    const grant = sessions.renew(token);
    if (!grant) {
      // Removes the dead cookies, so the browser does not go on sending a token that cannot be
      // renewed.
      signIn.clearCookies(c);
      throw refuse(401, "session_ended", "Session expired. Please sign in again.");
    }
    if (typeof given === "string")
      return c.json({ accessToken: grant.accessToken, refreshToken: grant.refreshToken });
    // A browser gets its tokens in cookies alone; the empty body keeps them out of the page's
    // reach in this reply.
    signIn.setCookies(c, grant);
    return c.json({});
  });

  for (const path of ["/v1/auth/logout", "/auth/logout"])
    open.post(path, (c) => {
      // Falls back on the refresh token, so that signing out also ends a session that sessionOf no
      // longer recognises.
      const session = signIn.sessionOf(c) ?? sessions.findByRefresh(signIn.refreshTokenOf(c) ?? "");
      if (session) {
        sessions.end(session.account_id, session.id);
        // Works on the whole account, while the line above ends just this one session.
        answers.forget(session.account_id);
      }
      // Done without a session too, so signing out twice gives the same reply.
      signIn.clearCookies(c);
      return c.json({});
    });

  return { open };
};
export default createSignInRoutes;
