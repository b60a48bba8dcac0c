/** Where the service answers. Without any setting on this computer only; with a public address behind a proxy that ends TLS. */
import { CodedError } from "#node/errors.ts";
import { isLoopbackHost } from "#node/privateAddress.ts";

/** Trying again doesn't help: the sentence names the setting that somebody has to correct. */
export class UnusableSetting extends CodedError {
  constructor(message: string) {
    super("UNUSABLE_SETTING", message);
  }
}

export interface Deployment {
  /** Under which people open it. */
  readonly webOrigin: string;
  readonly hostname: string;
  readonly port: number;
}

/** Whether people on other computers reach the service. */
export const isPublicOrigin = (webOrigin: string): boolean => !isLoopbackHost(new URL(webOrigin).hostname);

/** Blocks DNS rebinding: whoever asks must know the service by one of its own names. */
export const isOwnHost = (hostname: string, webOrigin: string): boolean =>
  isLoopbackHost(hostname) || hostname === new URL(webOrigin).hostname;

const LAST_PORT = 65_535;

export function readDeployment(env: NodeJS.ProcessEnv, localOrigin: string): Deployment {
  const { CORVANE_PUBLIC_URL: address = "", CORVANE_LISTEN: listen = "" } = env;
  if (!URL.canParse(localOrigin))
    throw new UnusableSetting('CORVANE_CLOUD_PORT must be the number of a port, such as "4000".');
  const url = URL.canParse(address || localOrigin) ? new URL(address || localOrigin) : undefined;
  // Browsers give a page its cryptography, which signs people in, only over TLS or on the own computer.
  if (url?.pathname !== "/" || (url.protocol !== "https:" && !isLoopbackHost(url.hostname)))
    throw new UnusableSetting('CORVANE_PUBLIC_URL must be an address like "https://corvane.example.org".');

  const [, hostname = "127.0.0.1", port = new URL(localOrigin).port] =
    /^(?:(\[[^\]]+\]|[^:]+):)?(\d+)$/.exec(listen) ?? [];
  if (listen && (!listen.endsWith(port) || Number(port) > LAST_PORT))
    throw new UnusableSetting('CORVANE_LISTEN must be like "127.0.0.1:4000".');
  if (!isLoopbackHost(hostname) && !isPublicOrigin(url.origin))
    throw new UnusableSetting(
      "CORVANE_LISTEN lets other computers in, so CORVANE_PUBLIC_URL must name the service's address.",
    );
  return { webOrigin: url.origin, hostname: hostname.replace(/^\[|\]$/g, ""), port: Number(port) };
}
