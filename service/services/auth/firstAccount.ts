/**
 * The first account belongs to whoever runs the service. Where strangers reach it too, that takes a link which only the
 * service's log tells: it leaves a cookie, with which one may register in any way that the sign-in page offers.
 */
import { timingSafeEqual } from "node:crypto";
import type { Context } from "hono";
import { getCookie, setCookie } from "hono/cookie";
import type { ServiceContext } from "../../context.ts";
import { isPublicOrigin } from "../../deployment.ts";
import { refuse } from "../../errors.ts";
import { createAccounts } from "../accounts.ts";
import { hashToken, newToken } from "./tokens.ts";

const COOKIE = "corvane_first_account";

export function createFirstAccount({ config, use }: ServiceContext) {
  const accounts = use(createAccounts);
  const key = newToken();
  const isNeeded = () => isPublicOrigin(config.webOrigin) && accounts.isEmpty();
  const isKey = (sent = "") => timingSafeEqual(Buffer.from(hashToken(sent)), Buffer.from(hashToken(key)));

  return {
    /** Works until there is an account. */
    findPath: () => (isNeeded() ? `/first-account/${key}` : undefined),
    open(c: Context, sent: string): Response {
      if (isNeeded() && isKey(sent))
        setCookie(c, COOKIE, key, { path: "/", httpOnly: true, secure: true, sameSite: "Lax" });
      return c.redirect("/register");
    },
    check(c: Context): void {
      if (isNeeded() && !isKey(getCookie(c, COOKIE)))
        throw refuse(
          403,
          "first_account_link_needed",
          "The first account needs the link that stands in the service's log.",
        );
    },
  };
}
