/**
 * Who was signed in last, kept in this browser until the session ends: with it the app opens while the service can't be
 * reached. It has what the frame shows, and what decides how unsent text is encrypted. A cookie that lasts as long as
 * the session's own goes with it: who does not stay signed in is forgotten when the browser closes.
 */
import { localStore, readStoredObject } from "#ui/helpers/storage.ts";
import type { SessionUser } from "../api/types.ts";

const KEY = "dw_last_user";
const COOKIE = "corvane_signed_in";
const STAY_S = 30 * 24 * 3_600;
/** Outlasts the session: the next sign-in is for as long as this one. A sign-out by hand removes it. */
const WISH = "dw_stays_signed_in";

const readMark = () => new RegExp(`(?:^|; )${COOKIE}=(1|stays)(?:;|$)`).exec(document.cookie)?.[1];

function mark(value: "1" | "stays", lifetime = ""): void {
  const secure = location.protocol === "https:" ? "; Secure" : "";
  // biome-ignore lint/suspicious/noDocumentCookie: the newer cookie store is missing in some browsers
  document.cookie = `${COOKIE}=${value}; path=/; SameSite=Lax${secure}${lifetime}`;
}

/** For a user who asked to stay signed in, or came by a way that always does. Call it before the session is entered. */
export function staySignedIn(): void {
  localStore.set(WISH, "1");
  mark("stays", `; max-age=${STAY_S}`);
}

/** For one who did not. */
export const leaveWithBrowser = (): void => localStore.remove(WISH);

/** Whether the one who signed in here last did. */
export const wantsToStay = (): boolean => localStore.get(WISH) !== null;

export function rememberLastUser(user: SessionUser): void {
  const { id, email, name, display_name, isAdmin, is_operator, encryption_mode, encryption_salt } = user;
  const created_at = user.created_at ?? user.createdAt;
  if (!id) return;
  const shown = display_name || name || email?.split("@")[0];
  const kept: SessionUser = {
    id,
    ...(shown && { display_name: shown }),
    ...(encryption_mode && { encryption_mode }),
    ...(encryption_salt && { encryption_salt }),
    ...(created_at && { created_at }),
    ...(isAdmin && { isAdmin }),
    ...(is_operator && { is_operator }),
  };
  localStore.set(KEY, JSON.stringify(kept));
  // Using a session keeps it alive, and so does this.
  if (readMark() === "stays") staySignedIn();
  else mark("1");
}

export function recallLastUser(): SessionUser | null {
  const user: SessionUser = readStoredObject(localStore, KEY);
  return typeof user.id === "string" && readMark() ? user : null;
}

export function forgetLastUser(): void {
  localStore.remove(KEY);
  mark("1", "; max-age=0");
}
