/** The appearance settings that follow the account: those that the user made by hand. */
import type { preferencesApi } from "#common/api/settings/preferences.ts";
import { clientFor } from "../lib/api/clientFor.ts";
import type { AppearanceState } from "./options.ts";
import type { OwnSettings } from "./traits.ts";

const call = clientFor<typeof preferencesApi>();

/** Undefined when the account never had any. */
export async function loadServerAppearance(): Promise<Partial<AppearanceState> | undefined> {
  const { appearance } = await call("GET /v1/account/preferences", { retry401: false });
  return appearance ?? undefined;
}

export async function saveOwnSettings(appearance: OwnSettings): Promise<void> {
  await call("POST /v1/account/preferences", { body: { appearance: { ...appearance } }, retry401: false });
}
