/** The desktop window around the work pages, when they are framed by it. */
import type { DesktopRequest } from "#common/desktopFrame.ts";

/** The first script of desktop.html sets it, and only the window opens that page. */
export const markDesktopWindow = (): void => {
  document.documentElement.dataset.framedBy = "desktop";
};
export const isInDesktopWindow = (): boolean => document.documentElement.dataset.framedBy === "desktop";

/** The window's page is a file, whose origin no message can name. */
export const askDesktopWindow = (request: DesktopRequest): void =>
  window.parent.postMessage({ corvaneDesktop: request }, "*");
