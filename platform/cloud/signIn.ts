/** Carries sessions in cookies to browsers and reads them back; programs send theirs in the Authorization header. */
import type { Context } from "hono";
import { deleteCookie, getCookie, setCookie } from "hono/cookie";
import { cutText } from "../../common/normalise.ts";
import { type Account, userOf } from "./accounts.ts";
import type { Body } from "./family.ts";
import type { Grant, Session, Sessions } from "./sessions.ts";

const SESSION = "corvane_session";
const REFRESH = "corvane_refresh";
/** The longest that browsers keep a cookie. When a session really ends is for the service to say. */
const LONGEST_S = 400 * 24 * 3_600;

export type SignIn = ReturnType<typeof createSignIn>;

export function createSignIn({
  sessions,
  framedOrigins,
}: {
  sessions: Sessions;
  /**
   * The web app inside the desktop window belongs to another site than the service. Browsers that block cookies
   * across sites still keep them for the window that they were set in.
   */
  framedOrigins: readonly string[];
}) {
  const attributes = (c: Context) =>
    framedOrigins.includes(c.req.header("origin") ?? "")
      ? ({ path: "/", httpOnly: true, secure: true, sameSite: "None", partitioned: true } as const)
      : ({ path: "/", httpOnly: true, sameSite: "Lax" } as const);

  const bearer = (c: Context) => /^Bearer (\S+)$/i.exec(c.req.header("authorization") ?? "")?.[1];

  function setCookies(c: Context, { accessToken, refreshToken, remembered }: Grant): void {
    const options = { ...attributes(c), ...(remembered && { maxAge: LONGEST_S }) };
    setCookie(c, SESSION, accessToken, options);
    setCookie(c, REFRESH, refreshToken, options);
  }

  return {
    setCookies,

    clearCookies(c: Context): void {
      deleteCookie(c, SESSION, attributes(c));
      deleteCookie(c, REFRESH, attributes(c));
    },

    sessionOf(c: Context): Session | undefined {
      const token = bearer(c) ?? getCookie(c, SESSION);
      return token ? sessions.find(token) : undefined;
    },

    refreshTokenOf: (c: Context) => getCookie(c, REFRESH),

    /** Starts the browser's session; the answer tells whose it is. */
    enter(c: Context, account: Account, device: Body, remembered = device.rememberMe === true) {
      setCookies(
        c,
        sessions.start(account.id, {
          name: cutText(device.deviceName ?? c.req.header("user-agent"), 50) || "Browser",
          platform: "browser",
          remembered,
        }),
      );
      return { user: userOf(account) };
    },
  };
}
