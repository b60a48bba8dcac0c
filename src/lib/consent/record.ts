/** The visitor's choice about cookies and storage: kept here, told to the service. */

import { DAY_MS } from "#common/periods.ts";
import { localStore } from "#ui/helpers/storage.ts";
import { resolveApiBase } from "../api/base.ts";
import { CONSENT_KEY } from "./consentKey.ts";

export interface ConsentRecord {
  necessary: true;
  analytics: boolean;
  marketing: boolean;
  timestamp: string;
  version: string;
}

export interface ConsentChoice {
  analytics?: boolean;
  marketing?: boolean;
}

const CONSENT_VERSION = "1";
/** As the cookie policy says. After that the banner asks again. */
const CONSENT_LIFE_MS = 90 * DAY_MS;

export function readConsent(): ConsentRecord | null {
  try {
    const record = JSON.parse(localStore.get(CONSENT_KEY) ?? "null") as ConsentRecord | null;
    return record && Date.now() - Date.parse(record.timestamp) > CONSENT_LIFE_MS ? null : record;
  } catch {
    return null;
  }
}

export const needsConsentPrompt = (): boolean => readConsent()?.version !== CONSENT_VERSION;

/** Fails when the browser refuses to keep the choice: then it must not count as made. */
export function saveConsent({ analytics = false, marketing = false }: ConsentChoice): ConsentRecord {
  const record: ConsentRecord = {
    necessary: true,
    analytics,
    marketing,
    timestamp: new Date().toISOString(),
    version: CONSENT_VERSION,
  };
  localStorage.setItem(CONSENT_KEY, JSON.stringify(record));
  // The service reads exactly sixteen characters.
  const value = btoa(`${analytics}:${marketing}:${CONSENT_VERSION}`).slice(0, 16);
  const expires = new Date(Date.now() + CONSENT_LIFE_MS).toUTCString();
  // biome-ignore lint/suspicious/noDocumentCookie: the newer cookie store is missing in some browsers
  document.cookie = `corvane_consent=${value}; expires=${expires}; path=/; SameSite=Lax`;
  return record;
}

export function uploadConsent(record: ConsentRecord): void {
  fetch(`${resolveApiBase()}/v1/consent`, {
    method: "POST",
    credentials: "include",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ ...record, userAgent: navigator.userAgent.slice(0, 200) }),
  }).catch(() => {});
}
