/** The origin under which other programs reach the API. */
import { resolveApiBase } from "../../../lib/api/base.ts";

export const getApiOrigin = (): string => new URL(resolveApiBase(), window.location.href).origin;

/** Hosted assistants call from their own servers, which cannot reach such an address. */
export const isOnThisComputer = (origin: string): boolean =>
  /^https?:\/\/(?:127\.|localhost|\[::1\])/.test(origin);
