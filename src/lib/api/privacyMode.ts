/** The privacy mode of the conversation on screen, as requests announce it and pages act on it. */
import { localStore, sessionStore } from "#ui/helpers/storage.ts";

export type PrivacyMode = "smart" | "private" | "incognito";

export const ACTIVE_PRIVACY_KEY = "dw_active_privacy";
export const COMPOSER_PRIVACY_KEY = "dw_composer_privacy";

const storedMode = () => sessionStore.get(ACTIVE_PRIVACY_KEY) ?? localStore.get(COMPOSER_PRIVACY_KEY);

/** The mode that requests announce; a value that is no mode announces nothing. */
export function readActivePrivacyMode(): PrivacyMode | null {
  const mode = storedMode();
  return mode === "smart" || mode === "private" || mode === "incognito" ? mode : null;
}

/** The requests that change memory. */
const TO_MEMORY = /^\/v1\/(?:tesk\/memory|capture)(?![\w-])/;
let isMemoryOpened = false;

/** Memory's pages can change it whatever the chat's mode is. That holds for no other request, nor after a reload. */
export const openMemory = (isOpen: boolean): void => {
  isMemoryOpened = isOpen;
};

export const modeOfRequest = (path: string): PrivacyMode | null =>
  isMemoryOpened && TO_MEMORY.test(path) ? "smart" : readActivePrivacyMode();

/** Only the exact value counts: a stored text that is no mode pauses memory too. */
export const isMemoryOpen = (): boolean => isMemoryOpened || getActivePrivacyMode() === "smart";

/** The mode that pages go by when they store or show something. */
export function getActivePrivacyMode(): string {
  return storedMode() ?? "smart";
}

/** The later choice holds: a browser that has picked a mode for its new chats takes the account's new default over. */
export function followAccountDefault(mode: PrivacyMode): void {
  const picked = localStore.get(COMPOSER_PRIVACY_KEY);
  if (picked !== null && picked !== "incognito") localStore.set(COMPOSER_PRIVACY_KEY, mode);
}
