/** The open pages. All runs share them and the one that is active. */
import type { Asking } from "./consent.ts";
import {
  type BrowserFailure,
  BrowserRefusal,
  type CreatePageView,
  type PageView,
  type TabEntry,
} from "./types.ts";

/** A call, as the pages it has touched remember it. */
export interface CallContext extends Asking {
  /** Why a page could not go where it wanted; the first reason stays. */
  blocked?: BrowserFailure;
  /** Windows that pages want to open. */
  readonly windows: Promise<void>[];
  /** Whether a tab was closed for one of them. */
  hasMadeRoom?: boolean;
}

/** Keeps why a page was refused what it wanted by itself, for the call that caused it. */
export function block(context: CallContext, failure: unknown): void {
  if (failure instanceof BrowserRefusal) context.blocked ??= failure.failure;
}

export interface Tab {
  readonly tabId: string;
  readonly view: PageView;
  /** Of the last call that went somewhere in this tab or acted on it. */
  context: CallContext;
}

export type Tabs = ReturnType<typeof createTabs>;

export interface TabsOptions {
  readonly createView: CreatePageView;
  readonly onOpenWindow: (tab: Tab, url: string) => void;
  /** The active page has changed, or whether it is shown. */
  readonly onChange: () => void;
}

export function createTabs({ createView, onOpenWindow, onChange }: TabsOptions) {
  /** The longest unused first. */
  const tabs = new Map<string, Tab>();
  let activeId = "";
  let visible = false;
  let count = 0;

  const update = () => {
    for (const { tabId, view } of tabs.values()) view.setAttached(visible && tabId === activeId);
    onChange();
  };
  /** Pages end with their browser, and none of them comes back. */
  const dropGone = () => {
    for (const { tabId, view } of [...tabs.values()]) if (view.isGone()) tabs.delete(tabId);
  };

  const close = ({ tabId, view }: Tab): void => {
    tabs.delete(tabId);
    view.close();
  };

  return {
    active(): Tab | undefined {
      dropGone();
      return tabs.get(activeId);
    },
    count(): number {
      dropGone();
      return tabs.size;
    },
    ofPage: (pageId: number | null) => [...tabs.values()].find(({ view }) => view.pageId === pageId),

    /** The new tab is the active one. */
    open(context: CallContext): Tab {
      count += 1;
      const tab: Tab = {
        tabId: String(count),
        view: createView({ onOpenWindow: (url) => onOpenWindow(tab, url) }),
        context,
      };
      tabs.set(tab.tabId, tab);
      activeId = tab.tabId;
      update();
      return tab;
    },
    activate(tabId: string): Tab | undefined {
      const tab = tabs.get(tabId);
      if (!tab) return undefined;
      activeId = tabId;
      tabs.delete(tabId);
      tabs.set(tabId, tab);
      update();
      return tab;
    },
    show(on: boolean): void {
      visible = on;
      update();
    },
    isShown: () => visible,
    list: (): TabEntry[] =>
      [...tabs.values()].map(({ tabId, view }) => ({
        tabId,
        url: view.getURL(),
        title: view.getTitle(),
        active: tabId === activeId,
      })),
    close,
    closeLongestUnused(except: Tab): void {
      const unused = [...tabs.values()].find((tab) => tab !== except);
      if (unused) close(unused);
    },
    closeAll(): void {
      for (const { view } of tabs.values()) {
        try {
          view.close();
        } catch {
          // One that does not close must not keep the others open.
        }
      }
      tabs.clear();
      activeId = "";
    },
  };
}
