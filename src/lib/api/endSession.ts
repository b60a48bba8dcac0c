/**
 * Ends the session at the service. Without a connection its cookies outlast the sign-out, and a browser must not let
 * the next person in with them: until the service has heard of it, the browser keeps in mind that nobody is signed in.
 */
import { localStore } from "#ui/helpers/storage.ts";
import { randomId } from "../randomId.ts";
import { resolveApiBase } from "./base.ts";
import { nextChance } from "./connection.ts";

export const SIGNING_OUT_KEY = "dw_signing_out";
/** Stands while the account's traces are being removed from this browser: the page may be left meanwhile. */
export const FORGETTING_KEY = "dw_forgetting";
const LOCK = "corvane-sign-out";
const TIMEOUT_MS = 15_000;
const RETRY_MS = 10_000;

/** Names the latest sign-out that the service has not heard of. */
const waiting = (): string | null => localStore.get(SIGNING_OUT_KEY);

export const isSigningOut = (): boolean => waiting() !== null;
export const isForgetting = (): boolean => localStore.get(FORGETTING_KEY) !== null;

/** A page that stands in the way, such as a train's sign-in page, is no answer of the service, and "too many" ends nothing. */
async function send(path: string): Promise<boolean> {
  const reply = await fetch(resolveApiBase() + path, {
    method: "POST",
    credentials: "include",
    keepalive: true,
    signal: AbortSignal.timeout(TIMEOUT_MS),
  }).catch(() => undefined);
  return Boolean(
    reply &&
      reply.status < 500 &&
      reply.status !== 429 &&
      reply.headers.get("content-type")?.includes("application/json"),
  );
}

async function sendWaiting(): Promise<boolean> {
  const signOut = waiting();
  const heard = await Promise.all([send("/v1/auth/logout"), send("/auth/logout")]);
  if (!heard.includes(true)) return false;
  // Another one may have come meanwhile, for cookies that were renewed.
  if (waiting() !== signOut) return sendWaiting();
  localStore.remove(SIGNING_OUT_KEY);
  return true;
}

/**
 * True when no sign-out waits any more. A sign-in asks for it first: a sign-out that arrives later would end the new
 * session.
 */
export function deliverSignOut(): Promise<boolean> {
  const deliver = async () => waiting() === null || sendWaiting();
  // Where storage is forbidden, browsers refuse locks as well.
  return navigator.locks?.request(LOCK, deliver).catch(deliver) ?? deliver();
}

/** Goes on with a sign-out that the service has not heard of, as after a reload. */
export async function deliverSignOutUntilHeard(): Promise<void> {
  while (!(await deliverSignOut())) await nextChance(RETRY_MS);
}

export function sendSignOut(): void {
  if (typeof fetch === "undefined") return;
  localStore.set(SIGNING_OUT_KEY, randomId());
  // Without storage nothing can wait, and this is the only try.
  void (waiting() === null ? sendWaiting() : deliverSignOutUntilHeard());
}

/** A new session has taken the place of the one that was to end. What lies on the device from now on is its own. */
export function forgetSignOut(): void {
  localStore.remove(SIGNING_OUT_KEY);
  localStore.remove(FORGETTING_KEY);
}
