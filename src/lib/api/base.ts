/** The address that the paths of the cloud API are appended to. */
import { config } from "../config.ts";

const LOCAL_HOSTS = new Set(["localhost", "127.0.0.1", ""]);

/** The desktop window says in the page which service it belongs to. */
const namedByPage = () =>
  globalThis.document?.querySelector<HTMLMetaElement>('meta[name="corvane-api"]')?.content ?? "";

export function resolveApiBase(
  configured: string = config.apiOrigin || namedByPage(),
  hostname: string = globalThis.location?.hostname ?? "",
): string {
  const origin = configured.trim().replace(/\/+$/, "");
  if (origin) return origin;
  const host = hostname.toLowerCase();
  if (LOCAL_HOSTS.has(host) || host.endsWith(".local")) return "/api";
  return (
    (Object.hasOwn(config.apiOriginByHost, host) && config.apiOriginByHost[host]) || config.defaultApiOrigin
  );
}
