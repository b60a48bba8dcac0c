/** The account's copy of the appearance. */
import { apiClient } from "../lib/api/client.ts";
import type { AppearanceState } from "./options.ts";

const PREFERENCES = "/v1/account/preferences";

export async function loadServerAppearance(): Promise<Partial<AppearanceState>> {
  const reply = await apiClient.get<{ appearance?: Partial<AppearanceState> | null }>(PREFERENCES, {
    retry401: false,
  });
  return reply?.appearance ?? {};
}

export async function saveServerAppearance(appearance: AppearanceState): Promise<void> {
  await apiClient.post(PREFERENCES, { appearance }, { retry401: false });
}
