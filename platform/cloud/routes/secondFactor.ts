/** Turning the second factor on and off. A wrong code is never a 401 here: it says nothing about the session. */
import { Hono } from "hono";
import { bodyOf, type CreateFamily, type SignedIn, textIn } from "../family.ts";

const createSecondFactorRoutes: CreateFamily = ({ secondFactor }) => {
  const signedIn = new Hono<SignedIn>().basePath("/v1/auth/corvane-2fa");
  signedIn.get("/status", (c) => c.json({ enabled: secondFactor.isOn(c.var.account.id) }));
  signedIn.post("/setup", (c) => c.json(secondFactor.begin(c.var.account.id, c.var.account.email)));
  signedIn.post("/enable", async (c) => {
    const code = textIn(await bodyOf(c), "code", 8);
    return c.json({ backup_codes: secondFactor.enable(c.var.account.id, code) });
  });
  signedIn.post("/disable", async (c) => {
    secondFactor.disable(c.var.account.id, textIn(await bodyOf(c), "code", 64));
    return c.json({});
  });
  return { signedIn };
};
export default createSecondFactorRoutes;
