/**
 * Loads the session-replay tag on the tester agreement documents, in its denied mode unless analytics were allowed.
 * An address that could name a person or carry a token loads nothing.
 */

import { config } from "../lib/config.ts";
import { carriesSecret, hasIdentifier } from "../lib/consent/analyticsPaths.ts";
import { CONSENT_KEY } from "../lib/consent/consentKey.ts";

interface ReplayWindow {
  clarity?: { (...command: unknown[]): void; q?: unknown[] };
}

const AGREEMENT = /^\/tester-supplement-v\d+\.\d+\.html$/;

function analyticsAllowed(): boolean {
  try {
    return JSON.parse(localStorage.getItem(CONSENT_KEY) ?? "null")?.analytics === true;
  } catch {
    return false;
  }
}

function mayLoad({ pathname, search, hash }: Location): boolean {
  if (search || hash || carriesSecret(pathname)) return false;
  return AGREEMENT.test(pathname) || !hasIdentifier(pathname);
}

if (config.sessionReplayId && mayLoad(window.location)) {
  const page = window as unknown as ReplayWindow;
  const queue: unknown[] = page.clarity?.q ?? [];
  page.clarity ??= Object.assign((...command: unknown[]) => void queue.push(command), { q: queue });
  page.clarity("consentv2", {
    ad_Storage: "denied",
    analytics_Storage: analyticsAllowed() ? "granted" : "denied",
  });
  const script = document.createElement("script");
  script.async = true;
  script.src = `https://www.clarity.ms/tag/${config.sessionReplayId}`;
  document.head.append(script);
}
