/** The agent browser as the window sees it: its state in bounded form, and the user's hand on it. */

import { cutText } from "#common/normalise.ts";
import type { EventPayload } from "../bridge/contract.ts";
import type { Provider } from "../bridge/providers.ts";
import { type ApprovalChoice, type BrowserApprovalPrompt, createApprovalQueue } from "./approvalQueue.ts";
import { SHOWN_ADDRESS_MAX, SHOWN_TEXT_MAX } from "./consent.ts";
import { type BrowserHostOptions, createBrowserHost } from "./host.ts";
import { createSiteApprovals } from "./siteApprovals.ts";

type BrowserState = EventPayload<"browser.changed">;

export interface AgentBrowserOptions
  extends Omit<BrowserHostOptions, "siteApprovals" | "approvalQueue" | "onChange"> {
  /** The file of the sites that are always allowed. */
  readonly approvalsPath: string;
  readonly emit?: (channel: "browser.changed", state: BrowserState) => void;
  /** Ends the agent itself; the browser alone would only refuse it from now on. */
  readonly stopAgent?: (runId: string) => void;
  /** How long the user may think about a question. */
  readonly ttlMs?: number;
}

/**
 * An action can't be allowed for good, and a site prompt offers no answer for the run.
 */
const CHOICES: Record<BrowserApprovalPrompt["kind"], readonly ApprovalChoice[]> = {
  site: ["once", "always", "deny"],
  action: ["once", "run", "deny"],
};

function shownPrompt({
  id,
  kind,
  runId,
  agentId,
  url,
  label,
  text,
  flagged,
  expiresAt,
}: BrowserApprovalPrompt) {
  // `consent` refuses a longer flagged address or a longer text before it asks, so for those the
  // cuts to the two shared limits take nothing away. An empty text stays in the prompt; only a
  // missing one is left out.
  return {
    id,
    kind,
    runId: runId.slice(0, 128),
    agentId: agentId.slice(0, 128),
    url: url.slice(0, SHOWN_ADDRESS_MAX),
    label: cutText(label, 256),
    ...(text !== undefined && { text: text.slice(0, SHOWN_TEXT_MAX) }),
    flagged: flagged === true,
    expiresAt,
  };
}

export function createAgentBrowser(options: AgentBrowserOptions) {
  const { approvalsPath, emit = () => {}, stopAgent = () => {}, ttlMs, ...hostOptions } = options;
  const siteApprovals = createSiteApprovals({ filePath: approvalsPath });
  /** Answers the prompt that the user sees. */
  let pending: { id: string; answer: (choice: ApprovalChoice) => void } | undefined;

  // An undefined `ttlMs` falls back to the queue's own default of a day.
  const approvalQueue = createApprovalQueue({
    ttlMs,
    // The promise stays open until `respondToApproval` answers it. After an expiry or a cancelled
    // run `pending` still holds the old question until the next one replaces it; the queue ignores
    // a late answer to it.
    ask: ({ id }) =>
      new Promise((answer) => {
        pending = { id, answer };
      }),
    // `host` is declared further down. That works because the queue calls this only after a
    // request, and requests come through the host.
    onChange() {
      // Nobody can answer a prompt in a hidden pane, and the others wait behind it.
      if (approvalQueue.current()) host.showPane();
      publish();
    },
  });

  // The lengths are cut and only the first 8 tabs are sent. Without a question the `prompt` field
  // is absent.
  const getState = (): BrowserState => {
    const { url, tabs, ...state } = host.state();
    const prompt = approvalQueue.current();
    return {
      ...state,
      url: url.slice(0, 2_048),
      tabs: tabs.slice(0, 8).map((tab) => ({
        ...tab,
        url: tab.url.slice(0, 2_048),
        title: tab.title.slice(0, 500),
      })),
      ...(prompt && { prompt: shownPrompt(prompt) }),
    };
  };
  // Sends the whole state each time, so a listener can replace what it had.
  const publish = () => emit("browser.changed", getState());
  const host = createBrowserHost({ ...hostOptions, siteApprovals, approvalQueue, onChange: publish });

  const provider: Provider<"browser"> = {
    getState,
    respondToApproval({ id, choice }) {
      const prompt = approvalQueue.current();
      // The id must be that of the prompt on show, so a click on one that has just expired can't
      // answer its successor. A flagged prompt takes only `once` or `deny`: `always` on a flagged
      // site is refused although the table lists it.
      const fits =
        prompt?.id === id &&
        CHOICES[prompt.kind].includes(choice) &&
        !((choice === "run" || choice === "always") && prompt.flagged);
      // The queue shows a prompt slightly before it calls `ask`, so `pending` can still belong to
      // the one before.
      if (!fits || pending?.id !== id) return { accepted: false };
      const { answer } = pending;
      // Cleared first because the queue moves on only in a later microtask; a second click until
      // then finds nothing pending and is not accepted.
      pending = undefined;
      answer(choice);
      return { accepted: true };
    },
    stopRun({ runId }) {
      host.stopRun(runId);
      stopAgent(runId);
      return { runId, stopped: true };
    },
    setUserControl({ on }) {
      host.setUserControl(on);
      return { userControl: on };
    },
    listAllowedSites: () => ({ sites: siteApprovals.list().slice(0, 1_000) }),
    removeAllowedSite({ agentId, host: site }) {
      const removed = siteApprovals.remove(agentId, site);
      publish();
      return { removed };
    },
    async clearData() {
      await host.clearData();
      return { cleared: true };
    },
  };
  return { provider, host, dispose: host.dispose };
}
