/** What the user has allowed an agent's run, and the questions about the rest. */
import { dropOldest } from "../shared/dropOldest.ts";
import type { ApprovalAnswer, ApprovalEntry, ApprovalQueue } from "./approvalQueue.ts";
import type { ElementDescription } from "./page/classifyTarget.ts";
import type { SiteApprovals } from "./siteApprovals.ts";
import { BrowserRefusal } from "./types.ts";

const MAX_REMEMBERED = 200;
/** Nothing is approved of which the user sees only the beginning. */
export const SHOWN_ADDRESS_MAX = 2_048;
export const SHOWN_TEXT_MAX = 20_000;

/** Who asks. */
export interface Asking {
  readonly runId: string;
  readonly agentId: string;
  readonly flagged: boolean;
  readonly confirmAddress: boolean;
  /** Its questions that the user has not answered yet. */
  questions: number;
}

export interface ConsentOptions {
  readonly siteApprovals: Pick<SiteApprovals, "isAllowed" | "allowAlways">;
  readonly approvalQueue: Pick<ApprovalQueue, "request">;
  readonly isStopped: (runId: string) => boolean;
}

export const hostOf = (url: string) => (URL.canParse(url) ? new URL(url).hostname.toLowerCase() : "");

/** Hosts or addresses by run; the run that came first is forgotten first. */
function createRunMemory() {
  const runs = new Map<string, Set<string>>();
  return {
    has: (runId: string, host: string) => runs.get(runId)?.has(host) ?? false,
    hasOther: (runId: string, host: string) => [...(runs.get(runId) ?? [])].some((known) => known !== host),
    add(runId: string, host: string) {
      runs.set(runId, (runs.get(runId) ?? new Set()).add(host));
      dropOldest(runs, MAX_REMEMBERED);
    },
    clear: () => runs.clear(),
  };
}

export type Consent = ReturnType<typeof createConsent>;

export function createConsent({ siteApprovals, approvalQueue, isStopped }: ConsentOptions) {
  const sites = createRunMemory();
  const addresses = createRunMemory();
  const actions = createRunMemory();
  const readSites = createRunMemory();
  const open = new Map<string, Promise<ApprovalAnswer>>();

  /** A page that asks for the same site again and again still makes one question. */
  const answerTo = (entry: ApprovalEntry): Promise<ApprovalAnswer> => {
    if (entry.kind === "action") return approvalQueue.request(entry);
    const key = `${entry.runId} ${entry.flagged ? entry.url : hostOf(entry.url)}`;
    const answer = open.get(key) ?? approvalQueue.request(entry).finally(() => open.delete(key));
    open.set(key, answer);
    return answer;
  };

  const ask = async (asking: Asking, entry: Omit<ApprovalEntry, "runId" | "agentId">) => {
    const { runId, agentId } = asking;
    asking.questions += 1;
    const answer = await answerTo({ ...entry, runId, agentId }).finally(() => {
      asking.questions -= 1;
    });
    if (isStopped(runId)) throw new BrowserRefusal("browser_stopped_by_user");
    if (answer === "expired") throw new BrowserRefusal("browser_approval_expired");
    return answer;
  };

  return {
    /** Returns when the run may open the address. */
    async site(asking: Asking, url: string): Promise<void> {
      const { runId, agentId } = asking;
      const host = hostOf(url);
      if (siteApprovals.isAllowed(agentId, host) || sites.has(runId, host)) return;
      const answer = await ask(asking, { kind: "site", url });
      if (answer !== "once" && answer !== "always") throw new BrowserRefusal("browser_site_not_approved");
      if (answer === "once" || !siteApprovals.allowAlways(agentId, host)) sites.add(runId, host);
    },

    noteReading(runId: string, url: string): void {
      // An empty tab shows nothing.
      if (/^https?:/.test(url)) readSites.add(runId, hostOf(url));
    },
    /**
     * Pages open as whoever has signed in there: what one site shows is not for another, and an address can tell it. That
     * of a front page can't.
     */
    couldTell: (runId: string, url: string): boolean =>
      readSites.hasOther(runId, hostOf(url)) && new URL(url).href !== `${new URL(url).origin}/`,

    /** Returns when the user has seen and allowed the whole address, also one on an allowed site. */
    async address(asking: Asking, url: string): Promise<void> {
      const { runId } = asking;
      if (addresses.has(runId, url)) return;
      if (url.length > SHOWN_ADDRESS_MAX) throw new BrowserRefusal("browser_site_not_approved");
      const answer = await ask(asking, { kind: "site", url, flagged: true });
      if (answer !== "once") throw new BrowserRefusal("browser_site_not_approved");
      addresses.add(runId, url);
      sites.add(runId, hostOf(url));
    },

    /** Returns when the run may act on the element; `text` is what it would type or select. */
    async action(asking: Asking, url: string, { label }: ElementDescription, text?: string): Promise<void> {
      const { runId, flagged } = asking;
      const host = hostOf(url);
      if (!flagged && actions.has(runId, host)) return;
      if (text && text.length > SHOWN_TEXT_MAX) throw new BrowserRefusal("browser_action_denied");
      const answer = await ask(asking, {
        kind: "action",
        url,
        label,
        flagged,
        ...(text !== undefined && { text }),
      });
      if (answer === "deny") throw new BrowserRefusal("browser_action_denied");
      if (answer === "run" && !flagged) actions.add(runId, host);
    },

    forget(): void {
      sites.clear();
      addresses.clear();
      actions.clear();
    },
  };
}
