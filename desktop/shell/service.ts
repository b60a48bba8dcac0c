/**
 * The cloud service as the application's own pages reach it: they may read its answers, and the framed web app
 * is signed in where the application is.
 */
import type { Protocol } from "devtools-protocol";
import type { Origins } from "./origin.ts";

type Paused = Protocol.Fetch.RequestPausedEvent;
export type Headers = [string, string][];

export interface ServiceRules {
  owns(url: string): boolean;
  /** The answer's headers, those that let the page read it among them. */
  shared(paused: Paused, headers: Headers): Headers;
  /** The request's headers when it goes out in the user's name. */
  signed(paused: Paused): Promise<Headers | undefined>;
  setAccess(access: () => Promise<string | undefined>): void;
}

const headerOf = ({ request }: Paused, wanted: string) =>
  Object.entries(request.headers).find(([name]) => name.toLowerCase() === wanted)?.[1];

export function createServiceRules(apiOrigin?: string, origins?: Origins): ServiceRules {
  let access: () => Promise<string | undefined> = async () => undefined;
  const owns = (url: string) => apiOrigin !== undefined && url.startsWith(`${apiOrigin}/`);

  return {
    owns,
    shared(paused, headers) {
      const origin = headerOf(paused, "origin");
      if (!origins || !owns(paused.request.url) || (origin !== origins.window && origin !== origins.web))
        return headers;
      const asked = headerOf(paused, "access-control-request-headers");
      return [
        ...headers.filter(([name]) => !name.toLowerCase().startsWith("access-control-allow-")),
        ["access-control-allow-origin", origin],
        ["access-control-allow-credentials", "true"],
        ["access-control-allow-methods", "GET, HEAD, POST, PUT, PATCH, DELETE"],
        ...(asked ? ([["access-control-allow-headers", asked]] satisfies Headers) : []),
      ];
    },
    async signed(paused) {
      const { url, method, headers } = paused.request;
      if (!owns(url) || method === "OPTIONS" || headerOf(paused, "origin") !== origins?.web) return undefined;
      const token = await access().catch(() => undefined);
      return token ? [...Object.entries(headers), ["Authorization", `Bearer ${token}`]] : undefined;
    },
    setAccess(given) {
      access = given;
    },
  };
}
