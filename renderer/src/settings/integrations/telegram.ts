/** The consent for the Telegram companion. It lives in this window alone; the link is completed in the web app. */

import { localStore, readStoredObject } from "#ui/helpers/storage.ts";
import { WEB_APP } from "../../lib/publicSites.ts";

/**
 * The literal ids are the source of the TelegramScope type, of the check in normalizeScopes and of
 * the checkboxes, so a new entry here reaches all three.
 */
export const TELEGRAM_SCOPES = [
  {
    id: "notifications",
    label: "Notifications and alerts",
    description: "Receive safety alerts, mentions, and activity notifications in Telegram.",
    required: true,
  },
  {
    id: "capture",
    label: "Memory capture",
    description: "Save private notes from Telegram into your selected Corvane workspace.",
    required: false,
  },
  {
    id: "ask",
    label: "Grounded questions",
    description: "Ask questions in Telegram grounded in your selected Corvane workspace.",
    required: false,
  },
] as const;

export type TelegramScope = (typeof TELEGRAM_SCOPES)[number]["id"];

/**
 * Stored with the consent and shown in its wording, so a record tells which text was agreed to.
 */
export const TELEGRAM_CONSENT_VERSION = "2026-10-26.v1";
const STORED_AS = "corvane.desktop.telegram.v1";
const LINK_SECONDS = 600;

export interface TelegramLinkState {
  version: 1;
  connected: boolean;
  workspaceId: string;
  scopes: TelegramScope[];
  consentAccepted: boolean;
  consentVersion: string | null;
  consentedAt: string | null;
  linkToken: string | null;
  linkUrl: string | null;
  /**
   * Must be a real number: the string "600" becomes null, because Number.isFinite does not
   * convert.
   */
  expiresInSeconds: number | null;
}

/**
 * Normalizing an empty object gives the defaults, so they are written down in one place.
 */
export const defaultTelegramLink = (): TelegramLinkState => normalizeTelegramLink({});

/**
 * Drops unknown ids and repeats, and puts "notifications" in front if it is missing. ["ask",
 * "root", "ask"] is filtered to ["ask", "ask"] and ends as ["notifications", "ask"]. Anything that
 * is not an array gives ["notifications"].
 */
function normalizeScopes(value: unknown): TelegramScope[] {
  const known = (Array.isArray(value) ? value : []).filter((id): id is TelegramScope =>
    TELEGRAM_SCOPES.some((scope) => scope.id === id),
  );
  return [...new Set<TelegramScope>(known.includes("notifications") ? known : ["notifications", ...known])];
}

/**
 * Accepts whatever the store or a caller hands over and builds a full record, field by field;
 * unknown fields are lost. A workspace of blanks trims to nothing and becomes "default", for which
 * || is needed, since ?? would keep the empty text.
 */
export function normalizeTelegramLink(value: unknown): TelegramLinkState {
  const given = (typeof value === "object" && value !== null ? value : {}) as Record<string, unknown>;
  const text = (field: unknown) => (typeof field === "string" ? field : null);
  return {
    version: 1,
    connected: Boolean(given.connected),
    workspaceId: text(given.workspaceId)?.trim() || "default",
    scopes: normalizeScopes(given.scopes),
    consentAccepted: Boolean(given.consentAccepted),
    consentVersion: text(given.consentVersion),
    consentedAt: text(given.consentedAt),
    linkToken: text(given.linkToken),
    linkUrl: text(given.linkUrl),
    expiresInSeconds: Number.isFinite(given.expiresInSeconds) ? (given.expiresInSeconds as number) : null,
  };
}

export const readTelegramLink = (): TelegramLinkState =>
  normalizeTelegramLink(readStoredObject(localStore, STORED_AS));

/**
 * Returns the normalized record that it wrote, so a caller can show it without reading again.
 */
export function saveTelegramLink(value: unknown): TelegramLinkState {
  const link = normalizeTelegramLink(value);
  localStore.set(STORED_AS, JSON.stringify(link));
  return link;
}

/**
 * Writes a whole new record instead of merging, so nothing of an earlier link survives. The link
 * counts as not connected here.
 */
export function linkTelegram({
  workspaceId = "default",
  scopes = ["notifications"],
}: Partial<Pick<TelegramLinkState, "workspaceId" | "scopes">> = {}): TelegramLinkState {
  return saveTelegramLink({
    connected: false,
    workspaceId,
    scopes,
    consentAccepted: true,
    consentVersion: TELEGRAM_CONSENT_VERSION,
    consentedAt: new Date().toISOString(),
    linkToken: null,
    linkUrl: `${WEB_APP}/settings`,
    expiresInSeconds: LINK_SECONDS,
  });
}

/**
 * Overwrites the record with the defaults and leaves the key in place. Consent falls back to
 * false, its version and time to null.
 */
export const unlinkTelegram = (): TelegramLinkState => saveTelegramLink({});
