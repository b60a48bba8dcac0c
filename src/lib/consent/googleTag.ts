/** The web-analytics tag: loaded at most once a page, and told only of redacted addresses. */
import { config } from "../config.ts";
import { redactAnalyticsPath } from "./analyticsPaths.ts";

interface TagWindow {
  dataLayer?: unknown[];
  gtag?: (...command: unknown[]) => void;
}

const page = () => window as unknown as TagWindow;

let loaded = false;

/** True only when this call added the tag. */
export function loadGoogleTag(): boolean {
  if (loaded || !config.googleTagId || typeof document === "undefined") return false;
  loaded = true;
  page().dataLayer ??= [];
  const layer = page().dataLayer as unknown[];
  // The tag tells commands from other entries by their being an `arguments` object.
  page().gtag = function gtag() {
    // biome-ignore lint/complexity/noArguments: see above
    layer.push(arguments);
  };
  page().gtag?.("consent", "default", { analytics_storage: "denied", ad_storage: "denied" });
  page().gtag?.("js", new Date());
  page().gtag?.("config", config.googleTagId, { send_page_view: false });
  const script = document.createElement("script");
  script.async = true;
  script.src = `https://www.googletagmanager.com/gtag/js?id=${encodeURIComponent(config.googleTagId)}`;
  document.head.append(script);
  return true;
}

export function setTagConsent(allowed: boolean): void {
  page().gtag?.("consent", "update", {
    analytics_storage: allowed ? "granted" : "denied",
    ad_storage: "denied",
  });
}

/** While the path changes, the title names the area alone. The page puts its own name there later. */
export function sendCurrentPageView(page_title = document.title): void {
  const { gtag } = page();
  if (!gtag) return;
  const page_path = redactAnalyticsPath(window.location.pathname);
  const view = { page_path, page_location: window.location.origin + page_path, page_title };
  gtag("set", view);
  gtag("event", "page_view", view);
}

/** Dropped while the tag is not loaded, that is without consent. */
export function trackFunnelEvent(name: string): void {
  page().gtag?.("event", name);
}
