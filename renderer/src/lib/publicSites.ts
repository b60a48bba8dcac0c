/** The product's public addresses. */
const built = import.meta.env as { VITE_PRODUCT_SITE?: string };

export const PRODUCT_SITE = built.VITE_PRODUCT_SITE ?? "";
/** The service's port is a setting of each start, so the shell writes its address into the page. */
export const WEB_APP = document.querySelector<HTMLMetaElement>('meta[name="corvane-api"]')?.content ?? "";

/** Whether the service behind the web app can complete a Telegram link. */
export const HAS_TELEGRAM_BOT: boolean = false;
