/** Turning the second factor on and off. A wrong code is never a 401 here: it says nothing about the session. */

import { secondFactorApi } from "#common/api/account.ts";
import { defineRoutes } from "../../../routes.ts";
import { createSecondFactor } from "../../../services/auth/secondFactor.ts";

export default defineRoutes(secondFactorApi, ({ use }) => {
  const secondFactor = use(createSecondFactor);
  return {
    "GET /v1/auth/corvane-2fa/status": ({ account }) => ({ enabled: secondFactor.isOn(account.id) }),
    "POST /v1/auth/corvane-2fa/setup": ({ account }) => secondFactor.begin(account.id, account.email),
    "POST /v1/auth/corvane-2fa/enable": ({ account, body }) => ({
      backup_codes: secondFactor.enable(account.id, body.code),
    }),
    "POST /v1/auth/corvane-2fa/disable": ({ account, body }) => {
      secondFactor.disable(account.id, body.code);
      return {};
    },
  };
});
