/** The product's public addresses, set by the build. */
const built = import.meta.env as { VITE_PRODUCT_SITE?: string; VITE_WEB_APP?: string };

export const PRODUCT_SITE = built.VITE_PRODUCT_SITE ?? "";
export const WEB_APP = built.VITE_WEB_APP ?? "";

/** Whether the service behind the web app can complete a Telegram link. */
export const HAS_TELEGRAM_BOT: boolean = false;
