/**
 * Names and the addresses behind them. A rule that judged a name's addresses must hold for the connection that
 * follows, so connections use the judged addresses and no later answer of the name service.
 */

export interface Names {
  resolveHost(host: string): Promise<string[]>;
  /** Runs a judgement of a request; what it saw of the host's addresses stays the same until it has ended. */
  judge(url: string, decide: () => Promise<boolean>): Promise<boolean>;
  /** The addresses judged good for an origin; undefined when no request to it was allowed. */
  addressesOf(origin: string): string[] | undefined;
}

const FRESH = 60_000;

interface Entry {
  readonly addresses: Promise<string[]>;
  readonly at: number;
}

export function createNames(resolve: (host: string) => Promise<string[]>): Names {
  const entries = new Map<string, Entry>();
  const judging = new Map<string, number>();
  const judged = new Map<string, string[]>();

  const dropOld = (host: string) => {
    const entry = entries.get(host);
    if (entry && !judging.has(host) && performance.now() - entry.at > FRESH) entries.delete(host);
  };
  const resolveHost = (host: string) => {
    dropOld(host);
    const known = entries.get(host);
    if (known) return known.addresses;
    const entry = { addresses: resolve(host), at: performance.now() };
    entries.set(host, entry);
    // A name that has no address now may have one later.
    entry.addresses.catch(() => {
      if (entries.get(host) === entry) entries.delete(host);
    });
    return entry.addresses;
  };

  return {
    resolveHost,
    async judge(url, decide) {
      const { origin, hostname } = new URL(url);
      const host = hostname.replace(/^\[|\]$/g, "");
      dropOld(host);
      judging.set(host, (judging.get(host) ?? 0) + 1);
      try {
        if (!(await decide())) return false;
        judged.set(origin, await resolveHost(host));
        return true;
      } catch {
        return false;
      } finally {
        const others = (judging.get(host) ?? 1) - 1;
        if (others > 0) judging.set(host, others);
        else judging.delete(host);
      }
    },
    addressesOf: (origin) => judged.get(origin),
  };
}
