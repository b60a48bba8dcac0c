/** The origin under which other programs reach the API. */
import { resolveApiBase } from "../../../lib/api/base.ts";

export const getApiOrigin = (): string => new URL(resolveApiBase(), window.location.href).origin;
