/**
 * The browser that the daemon's agents drive: carries out their calls, asks the user before anything of
 * consequence, and lets the user take over or stop a run. Failures are codes in the answer, never exceptions.
 */

import { asRecord } from "#common/normalise.ts";
import { DAY_MS } from "#common/periods.ts";
import { createKeyedQueue } from "#node/queue.ts";
import { dropOldest } from "../shared/dropOldest.ts";
import type { Session } from "../shell/types.ts";
import { createActions } from "./actions.ts";
import { createActivity } from "./activity.ts";
import type { ApprovalQueue } from "./approvalQueue.ts";
import { createConsent } from "./consent.ts";
import { type ResolveHost, requestAllowed } from "./networkPolicy.ts";
import { bounded } from "./pageState.ts";
import { createPageWaits } from "./pageWaits.ts";
import { createRunWaits } from "./runWaits.ts";
import type { SiteApprovals } from "./siteApprovals.ts";
import { block, type CallContext, createTabs, type Tab } from "./tabs.ts";
import {
  type BrowserFailure,
  BrowserRefusal,
  type BrowserToolCall,
  type BrowserToolResult,
  type CreatePageView,
} from "./types.ts";

const KNOWN_RUNS = 1_000;
const SHOWN_RUNS = 50;

export interface BrowserHostOptions {
  /** The partition in which all pages live. */
  readonly session: Session;
  readonly createView: CreatePageView;
  readonly resolveHost: ResolveHost;
  readonly siteApprovals: SiteApprovals;
  readonly approvalQueue: ApprovalQueue;
  readonly onChange?: () => void;
  readonly logError?: (action: string, errorClass: string) => void;
  readonly maxTabs?: number;
  readonly userControlTimeoutMs?: number;
}

export type BrowserHost = ReturnType<typeof createBrowserHost>;

export function createBrowserHost(options: BrowserHostOptions) {
  let { session } = options;
  const { createView, resolveHost, siteApprovals, approvalQueue } = options;
  const { onChange = () => {}, logError = () => {}, maxTabs = 4, userControlTimeoutMs = DAY_MS } = options;

  const queue = createKeyedQueue();
  const stopped = new Set<string>();
  const seen = new Set<string>();
  let activity = createActivity();
  /** Calls that wait for a page, and calls that wait for the user to hand the browser back. */
  const pageWaits = createPageWaits();
  const controlWaits = createRunWaits();
  let userControl = false;

  const isStopped = (runId: string) => stopped.has(runId);
  const remember = (runs: Set<string>, runId: string) => dropOldest(runs.add(runId), KNOWN_RUNS);
  const consent = createConsent({ siteApprovals, approvalQueue, isStopped });
  const tabs = createTabs({ createView, onOpenWindow: openWindow, onChange });

  const report = (action: string, failure: unknown) => {
    try {
      logError(action, failure instanceof Error ? failure.name : "Error");
    } catch {
      // The call's answer matters more than its record.
    }
  };

  async function checkNetwork(url: string, { mayLookUp = true } = {}): Promise<void> {
    const verdict = await requestAllowed(url, mayLookUp ? resolveHost : undefined);
    if (!verdict.allowed) throw new BrowserRefusal(verdict.error);
  }

  const perform = createActions({ tabs, consent, pageWaits, checkNetwork });

  /** Asks for what a page wants by itself; the reason for a no is kept for the call that caused it. */
  async function letPage(context: CallContext, url: string): Promise<void> {
    const stoppedByUser = () => {
      if (isStopped(context.runId)) throw new BrowserRefusal("browser_stopped_by_user");
    };
    stoppedByUser();
    try {
      await consent.site(context, url);
    } catch {
      stoppedByUser();
      throw new BrowserRefusal("browser_site_not_approved");
    }
  }

  function openWindow(opener: Tab, url: string): void {
    const { context } = opener;
    const isFull = () => tabs.count() >= maxTabs;
    const checkRoom = () => {
      if (isFull() && context.hasMadeRoom && !userControl) throw new BrowserRefusal("browser_tab_limit");
    };
    const open = async () => {
      checkRoom();
      await checkNetwork(url);
      await letPage(context, url);
      checkRoom();
      // Nobody else closes tabs. A page that goes on opening windows by itself gets room for one of them.
      if (isFull()) {
        tabs.closeLongestUnused(opener);
        context.hasMadeRoom = !userControl;
      }
      await pageWaits.load(tabs.open(context), url);
    };
    context.windows.push(open().catch((failure) => block(context, failure)));
  }

  function guard(): void {
    session.onBeforeRequest(async ({ url, pageId, isMainFrame }) => {
      const context = isMainFrame ? tabs.ofPage(pageId)?.context : undefined;
      try {
        await checkNetwork(url);
        if (!isMainFrame) return true;
        if (!context) return false;
        await letPage(context, url);
        return true;
      } catch (failure) {
        if (context) block(context, failure);
        return false;
      }
    });
    Promise.all([session.setPermissions(() => false), session.denyDownloads()]).catch((failure) =>
      report("start", failure),
    );
  }
  guard();

  async function waitForControl(runId: string): Promise<void> {
    if (!userControl) return;
    const timedOut = await controlWaits.begin(runId, userControlTimeoutMs).ended;
    if (isStopped(runId)) throw new BrowserRefusal("browser_stopped_by_user");
    if (timedOut || userControl) throw new BrowserRefusal("browser_user_in_control");
  }

  /** Runs share the tabs. What the user has allowed to an earlier one can be a page where they have signed in. */
  async function admitPage(context: CallContext, tab: Tab | undefined): Promise<void> {
    const url = tab?.view.getURL() ?? "";
    if (/^https?:/.test(url)) await consent.site(context, url);
  }

  async function carryOut(call: BrowserToolCall): Promise<BrowserToolResult> {
    const { runId, agentId, deadlineMs } = call;
    const { add } = activity;
    const { action: named, args: given } = asRecord(call.command);
    const [action, args] = [String(named), asRecord(given)];
    const context: CallContext = {
      runId,
      agentId,
      // What a run has read in a file, it could type into a page that an earlier one has left open.
      flagged: call.flagged === true || call.confirmAddress === true,
      confirmAddress: call.confirmAddress === true,
      questions: 0,
      windows: [],
    };
    const until = Number.isFinite(deadlineMs)
      ? Date.now() + (deadlineMs as number)
      : Number.POSITIVE_INFINITY;

    const answer = async (): Promise<BrowserToolResult> => {
      if (isStopped(runId)) throw new BrowserRefusal("browser_stopped_by_user");
      if (!seen.has(runId)) {
        remember(seen, runId);
        tabs.show(true);
      }
      await waitForControl(runId);
      if (action !== "navigate" && action !== "switch_tab") await admitPage(context, tabs.active());
      const tab = await perform(context, action, args, until);
      await admitPage(context, tab);
      // What the user does in the page is theirs.
      if (userControl) throw new BrowserRefusal("browser_user_in_control");
      const offset = action === "read" ? args.offset : 0;
      const state = bounded(tab && (await pageWaits.patiently(context, tab.view.readPage(offset))));
      if (tab) consent.noteReading(runId, state.url);
      // Without them, what a page has refused or not been allowed to do looks done.
      const dialogs = tab?.view.takeDialogs() ?? [];
      return {
        ok: true,
        state,
        tabs: tabs.list(),
        ...(dialogs.length > 0 && { dialogs }),
        ...(action === "find" && { found: true }),
      };
    };
    const fail = (failure: unknown): BrowserFailure => {
      if (failure instanceof BrowserRefusal) return failure.failure;
      report(action, failure);
      return action === "navigate" ? "browser_navigation_failed" : "target_not_found";
    };

    const result = await answer().catch((failure) => ({ ok: false, error: fail(failure) }) as const);
    const outcome = result.ok ? "ok" : result.error;
    if (!userControl && outcome !== "browser_user_in_control") {
      add({ runId, action, args, outcome, url: tabs.active()?.view.getURL() ?? "" });
      onChange();
    }
    return result;
  }

  /** The run can do nothing more here, whatever it is doing now. */
  function stopRun(runId: string): void {
    remember(stopped, runId);
    approvalQueue.cancelRun(runId);
    pageWaits.release(runId);
    controlWaits.release(runId);
    // A question of another run must stay in sight.
    tabs.show(approvalQueue.current() !== undefined);
  }

  return {
    /** Calls of one run wait for each other, calls of different runs don't. */
    execute: (call: BrowserToolCall) => queue.run(call.runId, () => carryOut(call)),

    stopRun,

    /** It was stopped elsewhere. The pane is left alone when it shows another run. */
    runStopped(runId: string): void {
      if (seen.has(runId) && !isStopped(runId)) stopRun(runId);
    },

    setUserControl(on: boolean): void {
      userControl = on === true;
      if (userControl) tabs.active()?.view.focus();
      else controlWaits.release();
      onChange();
    },

    showPane(): void {
      if (!tabs.isShown()) tabs.show(true);
    },

    async clearData(): Promise<void> {
      tabs.closeAll();
      consent.forget();
      await session.clearStorage();
      await session.clearCache();
      onChange();
    },

    /**
     * Another account is signed in: it sees no page of the last one's, and its own lie in another partition. What the last
     * one's agents may always open, this one's have to ask for.
     */
    moveTo(next: Session, approvalsPath: string): void {
      for (const runId of seen) stopRun(runId);
      seen.clear();
      userControl = false;
      tabs.closeAll();
      consent.forget();
      siteApprovals.moveTo(approvalsPath);
      activity = createActivity();
      // Pages that are still closing get nothing more.
      session.onBeforeRequest(() => false);
      session = next;
      guard();
      tabs.show(false);
    },

    tabs: tabs.list,
    activity: () => activity.all(),
    state: () => ({
      paneVisible: tabs.isShown(),
      userControl,
      url: tabs.active()?.view.getURL() ?? "",
      tabs: tabs.list(),
      activity: activity.latest(),
      runIds: [...seen].slice(-SHOWN_RUNS).reverse(),
    }),

    dispose(): void {
      pageWaits.release();
      controlWaits.release();
      tabs.closeAll();
      // Pages that are still closing get nothing more.
      session.onBeforeRequest(() => false);
    },
  };
}
