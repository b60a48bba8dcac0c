/** The account's copy of the appearance. The look must never fail a page, so neither call rejects. */
import { apiClient } from "../lib/api/client.ts";
import { authStore } from "../lib/stores/auth.ts";
import type { AppearanceState } from "./options.ts";

const PREFERENCES = "/v1/account/preferences";

export async function loadServerAppearance(): Promise<Partial<AppearanceState> | null> {
  const reply = await apiClient
    .get<{ appearance?: Partial<AppearanceState> | null }>(PREFERENCES, { retry401: false })
    .catch(() => undefined);
  return typeof reply?.appearance === "object" ? reply.appearance : null;
}

export async function saveServerAppearance(appearance: AppearanceState): Promise<void> {
  if (!authStore.getState().isLoggedIn) return;
  await apiClient.post(PREFERENCES, { appearance }, { retry401: false }).catch(() => {});
}
