/** Whether memory may be changed in the privacy mode on screen. */
import { getActivePrivacyMode } from "../api/privacyMode.ts";

/** Only the exact value counts: a stored text that is no mode pauses memory too. */
export const isMemoryOpen = (): boolean => getActivePrivacyMode() === "smart";
