/** The sites that each agent may always open, in one small file for each account. */
import { asRecord } from "#common/normalise.ts";
import { readJsonFileSync, writeOwnerFileSync } from "#node/ownerFiles.ts";

export const MAX_HOSTS_PER_AGENT = 200;

export interface AllowedSite {
  readonly agentId: string;
  readonly host: string;
}

export interface SiteApprovals {
  isAllowed(agentId: string, host: string): boolean;
  /** True when the site is now always allowed for the agent. */
  allowAlways(agentId: string, host: string): boolean;
  list(): AllowedSite[];
  remove(agentId: string, host: string): boolean;
  clear(): void;
  /** Goes on with what another account has allowed. */
  moveTo(filePath: string): void;
}

const textUpTo =
  (max: number) =>
  (value: unknown): value is string =>
    typeof value === "string" && value.length > 0 && value.length <= max;
const isAgentId = textUpTo(128);
const isHost = textUpTo(253);

/**
 * Builds the whole map from disk. Content with a version other than 1 gives an empty map, and so
 * does a file without usable agents. An entry with an unfit agent id or without a list is skipped
 * by itself, so the rest still loads.
 */
function read(filePath: string): Map<string, Set<string>> {
  const agents = new Map<string, Set<string>>();
  const stored = asRecord(readJsonFileSync(filePath));
  if (stored.version !== 1) return agents;
  for (const [agentId, hosts] of Object.entries(asRecord(stored.agents))) {
    if (!isAgentId(agentId) || !Array.isArray(hosts)) continue;
    // Lower case comes before the set, so "Example.com" and "example.com" count as one host
    // towards the limit.
    const known = new Set(hosts.filter(isHost).map((host) => host.toLowerCase()));
    if (known.size > 0) agents.set(agentId, new Set([...known].slice(0, MAX_HOSTS_PER_AGENT)));
  }
  return agents;
}

export function createSiteApprovals(options: { filePath: string }): SiteApprovals {
  let { filePath } = options;
  let agents = read(filePath);
  // Writes the full map to the current `filePath`, so each change replaces the whole list of every
  // agent in the file.
  const save = () => {
    const lists = [...agents].map(([agentId, hosts]) => [agentId, [...hosts]] as const);
    writeOwnerFileSync(filePath, JSON.stringify({ version: 1, agents: Object.fromEntries(lists) }));
  };
  const isAllowed = (agentId: string, host: string) => agents.get(agentId)?.has(host.toLowerCase()) ?? false;

  return {
    isAllowed,
    allowAlways(agentId, host) {
      if (!isAgentId(agentId) || !isHost(host)) return false;
      // This comes before the limit, so a host that is already listed still gives true when the
      // agent has its 200.
      if (isAllowed(agentId, host)) return true;
      const hosts = agents.get(agentId) ?? new Set();
      if (hosts.size >= MAX_HOSTS_PER_AGENT) return false;
      agents.set(agentId, hosts.add(host.toLowerCase()));
      save();
      return true;
    },
    list: () => [...agents].flatMap(([agentId, hosts]) => [...hosts].map((host) => ({ agentId, host }))),
    remove(agentId, host) {
      const hosts = agents.get(agentId);
      if (!hosts?.delete(host.toLowerCase())) return false;
      // An agent without hosts keeps no entry, just as `read` makes none for it.
      if (hosts.size === 0) agents.delete(agentId);
      save();
      return true;
    },
    clear() {
      agents.clear();
      save();
    },
    moveTo(next) {
      // Nothing has to be saved first, since each change was written when it was made. From here
      // on `save` writes to the new file.
      filePath = next;
      agents = read(next);
    },
  };
}
