/** Carries sessions in cookies to browsers and reads them back; programs send theirs in the Authorization header. */
import type { Context } from "hono";
import { deleteCookie, getCookie, setCookie } from "hono/cookie";
import { parse as parseCookies } from "hono/utils/cookie";
import { noteUse } from "#node/errors.ts";
import type { ServiceContext } from "../../context.ts";
import { isPublicOrigin } from "../../deployment.ts";
import { dialectOf } from "../../guards.ts";
import { senderOf, strangerOf } from "../../sender.ts";
import { createAccessLog } from "../accessLog.ts";
import { type Account, userOf } from "../accounts.ts";
import { nameDevice } from "../deviceName.ts";
import type { Guesser } from "./guesses.ts";
import {
  APPLICATION_KEY_PREFIX,
  createSessions,
  type Grant,
  isApplicationKey,
  type Session,
} from "./sessions.ts";
import { hashToken, newToken } from "./tokens.ts";
import { createVerification } from "./verification.ts";

const SESSION = "corvane_session";
const REFRESH = "corvane_refresh";
/** Outlives the session, so that the list of devices has one row for each browser. */
const BROWSER = "corvane_browser";
/** The longest that browsers keep a cookie. When a session really ends is for the service to say. */
const LONGEST_S = 400 * 24 * 3_600;

export function createSignIn({ config, use }: ServiceContext) {
  const [sessions, verification] = [use(createSessions), use(createVerification)];
  const accessLog = use(createAccessLog);

  // The web app inside the desktop window belongs to another site than the service. Browsers that block cookies
  // across sites still keep partitioned ones for the window that they were set in.
  const attributes = (c: Context) =>
    config.desktopOrigins.includes(c.req.header("origin") ?? "")
      ? ({ path: "/", httpOnly: true, secure: true, sameSite: "None", partitioned: true } as const)
      : ({ path: "/", httpOnly: true, sameSite: "Lax", secure: isPublicOrigin(config.webOrigin) } as const);

  /** Programs of the model vendors send an API key where their vendor expects its own. */
  function tokenOf(c: Context): string | undefined {
    const bearer = /^Bearer (\S+)$/i.exec(c.req.header("authorization") ?? "")?.[1];
    const inAddress = dialectOf(c) === "google" ? c.req.query("key") : undefined;
    const sent = [bearer, c.req.header("x-api-key"), c.req.header("x-goog-api-key"), inAddress];
    return sent.find((token) => token?.startsWith(APPLICATION_KEY_PREFIX)) ?? bearer;
  }

  function setCookies(c: Context, { accessToken, refreshToken, remembered }: Grant): void {
    const options = { ...attributes(c), ...(remembered && { maxAge: LONGEST_S }) };
    setCookie(c, SESSION, accessToken, options);
    setCookie(c, REFRESH, refreshToken, options);
  }

  function nameBrowser(c: Context): string {
    const browser = getCookie(c, BROWSER) || newToken();
    setCookie(c, BROWSER, browser, { ...attributes(c), maxAge: LONGEST_S });
    return browser;
  }

  return {
    setCookies,

    clearCookies(c: Context): void {
      deleteCookie(c, SESSION, attributes(c));
      deleteCookie(c, REFRESH, attributes(c));
    },

    /** Whether a program asks, with an API key that may be valid, revoked or another service's, and no desktop. */
    isProgram(c: Context): boolean {
      const keys = [c.req.header("x-api-key"), c.req.header("x-goog-api-key")];
      const token = tokenOf(c);
      const session = token && sessions.find(token);
      return (token !== undefined || keys.some(Boolean)) && (!session || isApplicationKey(session));
    },

    sessionOf(c: Context): Session | undefined {
      const token = tokenOf(c) ?? getCookie(c, SESSION);
      return token ? sessions.find(token) : undefined;
    },

    /** For a WebSocket's handshake, which passes no handler. */
    sessionOfCookies: (header = ""): Session | undefined =>
      sessions.find(parseCookies(header, SESSION)[SESSION] ?? ""),

    refreshTokenOf: (c: Context) => getCookie(c, REFRESH),

    /**
     * Whose tries at signing in count together. A browser that the account knows has tries of its own, and so has each
     * sender, or strangers who guess would keep the account's owner out.
     */
    nameGuesser(c: Context, email: string, account: Account | undefined): Guesser {
      const browser = getCookie(c, BROWSER);
      const isKnown =
        account !== undefined && browser !== undefined && sessions.knowsBrowser(account.id, browser);
      const name = hashToken(
        isKnown ? `${account.id} ${browser}` : `${email.trim().toLowerCase()} ${strangerOf(c)}`,
      );
      return { name, sender: senderOf(c), isKnown };
    },

    /** For whoever has opened the owner's mail. Strangers' guesses then close this browser to them no longer. */
    rememberBrowser: (c: Context, accountId: string): void =>
      void noteUse(() => sessions.rememberBrowser(accountId, nameBrowser(c))),

    /** Starts the browser's session, or goes on with the account's own. Another one whose cookies it replaces ends. The answer tells whose it is. */
    enter(
      c: Context,
      account: Account,
      device: { deviceName?: string | undefined; rememberMe?: boolean | undefined },
    ) {
      const replaced = sessions.findByRefresh(getCookie(c, REFRESH) ?? "");
      noteUse(() => {
        verification.sendIfNoneValid(account);
        accessLog.add(account.id, "sign-in");
      });
      const grant = sessions.start(account.id, {
        name: nameDevice(device.deviceName, c.req.header("user-agent")),
        platform: "browser",
        remembered: device.rememberMe === true,
        browser: nameBrowser(c),
      });
      const present = sessions.findByRefresh(grant.refreshToken);
      if (replaced && replaced.id !== present?.id) sessions.end(replaced.account_id, replaced.id);
      setCookies(c, grant);
      return { user: userOf(account) };
    },
  };
}
