/** The address that the paths of the cloud API are appended to. */
import { config } from "../config.ts";

/** The desktop window says in the page which service it belongs to. */
const namedByPage = () =>
  globalThis.document?.querySelector<HTMLMetaElement>('meta[name="corvane-api"]')?.content ?? "";

export function resolveApiBase(
  configured: string = config.apiOrigin || namedByPage(),
  hostname: string = globalThis.location?.hostname ?? "",
): string {
  const origin = configured.trim().replace(/\/+$/, "");
  if (origin) return origin;
  // A service sends the web app with its own address, whatever name its operator has given it.
  const host = hostname.toLowerCase();
  return (Object.hasOwn(config.apiOriginByHost, host) && config.apiOriginByHost[host]) || "/api";
}
