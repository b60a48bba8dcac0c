/** Settings that follow the account from browser to browser. A change names only the fields that it changes. */
import { z } from "zod";
import { type Contract, reply } from "./contract.ts";
import { jsonObject } from "./schemas.ts";

type Settings = Record<string, unknown>;

export const preferencesApi = {
  "GET /v1/account/preferences": { access: "account", reply: reply<Settings>() },
  "POST /v1/account/preferences": { access: "account", body: jsonObject, reply: reply<Settings>() },
  "GET /v1/prefs": { access: "account", reply: reply<{ prefs: Settings }>() },
  "PATCH /v1/prefs": {
    access: "account",
    body: z.looseObject({ user_mode: z.enum(["simple", "standard", "advanced"]).optional() }),
    reply: reply<{ prefs: Settings }>(),
  },
} satisfies Contract;
