/** The product-analytics client: fetched only after consent, and cleaned away by a refusal. */

import type { CaptureResult } from "posthog-js";
import { carriesSecret, redactAnalyticsPath } from "./analyticsPaths.ts";

interface AnalyticsWindow {
  __CORVANE_POSTHOG_KEY__?: string;
  __CORVANE_POSTHOG_HOST__?: string;
  posthog?: { opt_out_capturing?(): void };
}

const page = () => window as unknown as AnalyticsWindow;
const OWN_PREFIX = "ph_";

let initialised = false;
/** A refusal while the client is still on its way must win. */
let wanted = false;

function redactAddress(value: unknown): unknown {
  if (typeof value !== "string") return value;
  const { origin } = window.location;
  if (value.startsWith(origin)) return origin + redactAnalyticsPath(new URL(value).pathname);
  return value.startsWith("/") ? redactAnalyticsPath(value) : value;
}

const redactAll = <T extends object | undefined>(properties: T): T =>
  properties &&
  (Object.fromEntries(Object.entries(properties).map(([name, value]) => [name, redactAddress(value)])) as T);

/** The client adds the page's address, whose identifiers stay here, and its title, which may be a conversation's. */
const withoutIdentifiers = (event: CaptureResult | null): CaptureResult | null =>
  event && {
    ...event,
    properties: { ...redactAll(event.properties), title: undefined },
    $set: redactAll(event.$set),
    $set_once: redactAll(event.$set_once),
  };

export const hasProductAnalytics = (): boolean => Boolean(page().__CORVANE_POSTHOG_KEY__);

export async function startProductAnalytics(): Promise<void> {
  const key = page().__CORVANE_POSTHOG_KEY__;
  wanted = true;
  // The client also stores the address of the page that it started on.
  if (initialised || !key || carriesSecret(window.location.pathname)) return;
  try {
    const { default: client } = await import("posthog-js");
    if (!wanted) return;
    const host = page().__CORVANE_POSTHOG_HOST__;
    client.init(key, {
      ...(host ? { api_host: host } : {}),
      // What people click and read is none of its business.
      autocapture: false,
      disable_session_recording: true,
      before_send: withoutIdentifiers,
      loaded: (ready) => ready.opt_in_capturing(),
    });
    page().posthog = client;
    initialised = true;
  } catch {
    // Without the client nothing is measured.
  }
}

export function optOutProductAnalytics(): void {
  if (typeof window === "undefined") return;
  wanted = false;
  page().posthog?.opt_out_capturing?.();
  try {
    const keys = Array.from({ length: localStorage.length }, (_, at) => localStorage.key(at) ?? "");
    for (const key of keys) if (key.startsWith(OWN_PREFIX)) localStorage.removeItem(key);
  } catch {
    // Storage that can't be read holds nothing of the client's.
  }
  for (const cookie of document.cookie.split(";")) {
    const name = cookie.split("=")[0]?.trim() ?? "";
    if (!name.startsWith(OWN_PREFIX)) continue;
    // biome-ignore lint/suspicious/noDocumentCookie: the newer cookie store is missing in some browsers
    document.cookie = `${name}=; expires=Thu, 01 Jan 1970 00:00:00 GMT; path=/`;
  }
  initialised = false;
}
