/** The appearance settings that follow the account: those that the user made by hand. */
import { apiClient } from "../lib/api/client.ts";
import type { AppearanceState } from "./options.ts";
import type { OwnSettings } from "./traits.ts";

const PREFERENCES = "/v1/account/preferences";

/** Undefined when the account never had any. */
export async function loadServerAppearance(): Promise<Partial<AppearanceState> | undefined> {
  const reply = await apiClient.get<{ appearance?: Partial<AppearanceState> | null }>(PREFERENCES, {
    retry401: false,
  });
  return reply?.appearance ?? undefined;
}

export async function saveOwnSettings(appearance: OwnSettings): Promise<void> {
  await apiClient.post(PREFERENCES, { appearance }, { retry401: false });
}
