/** What the parts of the agent browser tell each other, and what the daemon's agents get to see. */
import type { NetworkVerdict } from "./networkPolicy.ts";
import type { ElementDescription, TargetAction } from "./page/classifyTarget.ts";
import type { ActionResult, SeenTarget } from "./page/pageTools.ts";
import type { PageState } from "./pageState.ts";

export type BrowserFailure =
  | Extract<NetworkVerdict, { allowed: false }>["error"]
  | Extract<ActionResult, { ok: false }>["error"]
  | "browser_site_not_approved"
  | "browser_approval_expired"
  | "browser_stopped_by_user"
  | "browser_user_in_control"
  | "browser_action_denied"
  | "browser_tab_limit"
  | "browser_navigation_failed";

/** One call of an agent, as the daemon sent it: what belongs to the action is read with care. */
export interface BrowserToolCall {
  readonly runId: string;
  readonly agentId: string;
  readonly command: unknown;
  /** The run has read pages, which can hold instructions aimed at the agent: each action needs approval. */
  readonly flagged: boolean;
  /** The run has read what is the user's, which it could carry away: each new address and each action needs approval. */
  readonly confirmAddress: boolean;
  /** Counted from the moment at which the call is started. */
  readonly deadlineMs?: unknown;
}

export interface TabEntry {
  readonly tabId: string;
  readonly url: string;
  readonly title: string;
  readonly active: boolean;
}

export type BrowserToolResult =
  | {
      readonly ok: true;
      readonly state: PageState;
      readonly tabs: TabEntry[];
      readonly dialogs?: string[];
      readonly found?: true;
    }
  | { readonly ok: false; readonly error: BrowserFailure };

/** One page, which only this interface touches. */
export interface PageView {
  /** By which the requests of the page are known. */
  readonly pageId: number;
  /** Resolves when the page is loaded and rejects when it can't be. */
  loadURL(url: string): Promise<void>;
  getURL(): string;
  getTitle(): string;
  /** The page is gone and can't be loaded again. */
  isGone(): boolean;
  /** False for a page whose script keeps it from answering. */
  responds(): Promise<boolean>;
  /** Beyond `offset`, it gives the text alone. */
  readPage(offset?: unknown): Promise<unknown>;
  describeTarget(target: string): Promise<ElementDescription | null | undefined>;
  applyAction(
    target: string,
    action: TargetAction | "scroll",
    args?: object,
    seen?: SeenTarget,
  ): Promise<ActionResult>;
  /** Resolves when the page has been quiet for a moment, at the latest after `maxMs`. */
  waitForSettle(maxMs: number): Promise<void>;
  /** Shows the page in the window's pane, or takes it away. */
  setAttached(on: boolean): void;
  focus(): void;
  close(): void;
  /** What the page has said or asked in dialogs since the last call, with the answer that it got. */
  takeDialogs(): string[];
}

export type CreatePageView = (options: { onOpenWindow: (url: string) => void }) => PageView;

/** Ends a call with the code that its agent gets. */
export class BrowserRefusal extends Error {
  readonly failure: BrowserFailure;
  constructor(failure: BrowserFailure) {
    super(failure);
    this.failure = failure;
  }
}
