/** Settings that follow the account from browser to browser. A change names only the fields that it changes. */
import { Hono } from "hono";
import { bodyOf, type CreateFamily, refuse, type SignedIn } from "../family.ts";

const USER_MODES = ["simple", "standard", "advanced"];
/**
 * Laid under the stored record in each reply, so a client finds these three fields even before
 * anything was saved. They are not written to the records.
 */
const DEFAULTS = { favorite_models: [], favorite_vendors: [], default_model: null };

/**
 * Null, a missing field and an empty text all mean no limit, while 0 is a real limit of nothing. A
 * number sent as text, such as "5", is refused, as are negative and infinite ones.
 */
const amount = (value: unknown): number | null => {
  if (value === null || value === undefined || value === "") return null;
  if (typeof value === "number" && Number.isFinite(value) && value >= 0) return value;
  throw refuse(400, "invalid_limit", "A spending limit is an amount in US dollars, or none.");
};

const createPreferenceRoutes: CreateFamily = ({ records, spending }) => {
  const signedIn = new Hono<SignedIn>();

  signedIn.get("/v1/account/preferences", (c) =>
    c.json({ ...DEFAULTS, ...records.find(c.var.account.id, "preferences") }),
  );
  signedIn.post("/v1/account/preferences", async (c) =>
    c.json({ ...DEFAULTS, ...records.merge(c.var.account.id, "preferences", await bodyOf(c)) }),
  );

  signedIn.get("/v1/prefs", (c) => c.json({ prefs: records.find(c.var.account.id, "prefs") ?? {} }));
  signedIn.patch("/v1/prefs", async (c) => {
    const change = await bodyOf(c);
    // Checked before the merge, so a refused mode leaves the other fields of the same request
    // unsaved too.
    if (change.user_mode !== undefined && !USER_MODES.includes(String(change.user_mode)))
      throw refuse(400, "invalid_mode", "That mode is not known.");
    return c.json({ prefs: records.merge(c.var.account.id, "prefs", change) });
  });

  signedIn.get("/v1/account/spend-limits", (c) => c.json(spending.current(c.var.account.id)));
  signedIn.put("/v1/account/spend-limits", async (c) => {
    const body = await bodyOf(c);
    // Unlike the preferences, this replaces all the limits: one that the body leaves out becomes
    // null. The amounts are checked before setLimits is called, so one wrong amount changes
    // nothing.
    spending.setLimits(c.var.account.id, {
      per_message_usd: amount(body.per_message_usd),
      per_day_usd: amount(body.per_day_usd),
      per_month_usd: amount(body.per_month_usd),
      on_limit: body.on_limit === "block" ? "block" : "ask",
    });
    // Replies with what spending now holds and not with the request's own values.
    return c.json(spending.current(c.var.account.id));
  });

  return { signedIn };
};
export default createPreferenceRoutes;
