/** For whoever has lost both phone and recovery codes: the operator, who knows the person, ends their second factor. */
import type { ServiceContext } from "../../context.ts";
import { createAccounts } from "../accounts.ts";
import { createNotifications } from "../notifications/notifications.ts";
import { createSecondFactor } from "./secondFactor.ts";

export function createLostFactor({ use }: ServiceContext) {
  const [accounts, secondFactor] = [use(createAccounts), use(createSecondFactor)];
  const notifications = use(createNotifications);

  return async function endSecondFactor(address: string): Promise<string[]> {
    const account = accounts.find(address);
    // An unknown address and an account without a second factor get the same answer, and nothing
    // is changed or sent.
    if (!account || !secondFactor.isOn(account.id)) return [`No account of ${address} has a second factor.`];
    // Comes before the notice, which tells the owner that it has already happened.
    secondFactor.reset(account.id);
    notifications.notify(account.id, {
      kind: "sign_in_alert",
      title: "Your second factor was switched off",
      body: "Whoever runs this service did that. Enable it again, and keep the new recovery codes. If you did not ask for it, tell them.",
      path: "/app/settings/account?section=security",
    });
    // Names the address stored with the account, not the one typed in, so the operator sees whose
    // factor was ended.
    return [`${account.email} signs in without a second factor now.`];
  };
}
