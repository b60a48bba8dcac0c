/** Keeps the agent browser out of this computer and its own networks. */
import { isIP } from "node:net";
import { isPrivateAddress } from "#node/privateAddress.ts";

export type NetworkVerdict =
  | { readonly allowed: true }
  | { readonly allowed: false; readonly error: "browser_scheme_blocked" | "browser_private_address" };

export type ResolveHost = (host: string) => Promise<string[]>;

const bare = (host: string) =>
  host
    .toLowerCase()
    .replace(/^\[|\]$/g, "")
    .replace(/\.$/, "");

export function isBlockedHostName(host: string): boolean {
  const name = bare(host);
  return name === "localhost" || /\.(local|internal|localhost)$/.test(name) || isPrivateAddress(name);
}

/** One private address among public ones is enough to refuse a name. */
async function leadsOutside(host: string, resolveHost: ResolveHost): Promise<boolean> {
  try {
    const addresses = await resolveHost(host);
    return (
      Array.isArray(addresses) &&
      addresses.length > 0 &&
      addresses.every((address) => isIP(address) !== 0 && !isPrivateAddress(address))
    );
  } catch {
    return false;
  }
}

/** Without `resolveHost` it judges the address alone, and nobody hears of the name. */
export async function requestAllowed(url: string, resolveHost?: ResolveHost): Promise<NetworkVerdict> {
  // The parser alone knows that 0x7f.1 and full-width digits are addresses too.
  const parsed = URL.canParse(url) ? new URL(url) : undefined;
  if (!parsed || !/^https?:$/.test(parsed.protocol) || parsed.username || parsed.password)
    return { allowed: false, error: "browser_scheme_blocked" };
  const host = bare(parsed.hostname);
  const isOutside =
    !isBlockedHostName(host) && (isIP(host) !== 0 || !resolveHost || (await leadsOutside(host, resolveHost)));
  return isOutside ? { allowed: true } : { allowed: false, error: "browser_private_address" };
}
