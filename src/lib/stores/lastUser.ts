/**
 * Who was signed in last, kept in this browser until the session ends: with it the app opens while the service can't be
 * reached. It has what the frame shows, and what decides how unsent text is encrypted.
 */
import { localStore, readStoredObject } from "#ui/helpers/storage.ts";
import type { SessionUser } from "../api/types.ts";

const KEY = "dw_last_user";

export function rememberLastUser(user: SessionUser): void {
  const { id, email, name, display_name, encryption_mode, encryption_salt, created_at, createdAt } = user;
  if (!id) return;
  const shown = display_name || name || email?.split("@")[0];
  const kept: SessionUser = {
    id,
    ...(shown && { name: shown }),
    ...(encryption_mode && { encryption_mode }),
    ...(encryption_salt && { encryption_salt }),
    ...((created_at || createdAt) && { created_at: created_at ?? createdAt }),
  } as SessionUser;
  localStore.set(KEY, JSON.stringify(kept));
}

export function recallLastUser(): SessionUser | null {
  const user: SessionUser = readStoredObject(localStore, KEY);
  return typeof user.id === "string" ? user : null;
}

export const forgetLastUser = (): void => localStore.remove(KEY);
