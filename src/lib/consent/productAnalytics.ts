/** The product-analytics client: fetched only after consent, and cleaned away by a refusal. */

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

export async function startProductAnalytics(): Promise<void> {
  const key = page().__CORVANE_POSTHOG_KEY__;
  wanted = true;
  if (initialised || !key) return;
  try {
    const { default: client } = await import("posthog-js");
    if (!wanted) return;
    const host = page().__CORVANE_POSTHOG_HOST__;
    client.init(key, {
      ...(host ? { api_host: host } : {}),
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
