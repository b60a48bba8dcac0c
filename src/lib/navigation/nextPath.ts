/** Where a sign-in leads. The target comes from an address and never leaves the web app. */

import { sessionStore } from "#ui/helpers/storage.ts";
import { config } from "../config.ts";
import { parseUrl } from "../parseUrl.ts";

export const DEFAULT_NEXT_PATH = "/app/chat";
const NEXT_KEY = "dw_auth_next";

/** Browsers drop control characters from addresses, which could turn a path into another host. */
const hasControlCharacter = (text: string) =>
  [...text].some((character) => character < " " || character === "\u007f");

function safePath(text: string): string | null {
  if (/^\/(?:[/\\]|https?:)/i.test(text)) return null;
  const here = window.location.origin;
  return parseUrl(text, here)?.origin === here ? text : null;
}

export function safeNextPath(value: unknown, fallback = DEFAULT_NEXT_PATH, allowedOrigin?: string): string {
  const text = typeof value === "string" ? value.trim() : "";
  if (!text || hasControlCharacter(text)) return fallback;
  if (text.startsWith("/")) return safePath(text) ?? fallback;
  const url = /^https?:\/\//i.test(text) ? parseUrl(text) : undefined;
  if (!url) return fallback;
  const { origin, pathname, search, hash } = url;
  const origins = [allowedOrigin ?? window.location.origin, config.webOrigin];
  const path = (pathname || "/") + search + hash;
  return origins.includes(origin) && !path.startsWith("//") ? path : fallback;
}

/** Keeps the target while the browser visits the sign-in provider. */
export function rememberNextPath(value: unknown): void {
  const path = safeNextPath(value, "");
  if (path && path !== DEFAULT_NEXT_PATH) sessionStore.set(NEXT_KEY, path);
  else sessionStore.remove(NEXT_KEY);
}

export function takeNextPath(value: unknown, fallback = DEFAULT_NEXT_PATH): string {
  const remembered = safeNextPath(sessionStore.get(NEXT_KEY), "");
  sessionStore.remove(NEXT_KEY);
  return safeNextPath(value, "") || remembered || fallback;
}
