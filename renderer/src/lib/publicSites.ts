/** The product's public addresses. */
const built = import.meta.env as { VITE_PRODUCT_SITE?: string };

export const PRODUCT_SITE = built.VITE_PRODUCT_SITE ?? "";
/** The service's port is a setting of each start, so the shell writes its address into the page. */
export const WEB_APP = document.querySelector<HTMLMetaElement>('meta[name="corvane-api"]')?.content ?? "";

/** Whether what is agreed to here reaches the service's Telegram bot. */
export const HAS_TELEGRAM_BOT: boolean = false;
