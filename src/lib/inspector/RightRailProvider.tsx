/** The inspector's state, which the chat, the command palette and the frame share. */
import { createContext, type ReactNode, useContext, useEffect, useMemo, useState } from "react";
import { localStore } from "#ui/helpers/storage.ts";
import { useIsMobile } from "../preferences/useBrowser.ts";
import { useWindowEvent } from "../useWindowEvent.ts";
import type { TracedReply } from "./trace.ts";

export type RailView = "trace" | "messaging";

export const MIN_WIDTH = 280;
export const MAX_WIDTH = 520;
const DEFAULT_WIDTH = 320;
const OPEN_KEY = "dw_rightrail_open";
const WIDTH_KEY = "dw_rightrail_width";

export interface RightRailState {
  open: boolean;
  setOpen(open: boolean): void;
  toggle(): void;
  view: RailView;
  setView(view: RailView): void;
  width: number;
  setWidth(width: number): void;
  /** The reply that the Trace view shows. */
  traceMsg: TracedReply | null;
  setTraceMsg(reply: TracedReply | null): void;
  /** The next chat request goes out with its full context. */
  compactDisabled: boolean;
  setCompactDisabled(disabled: boolean): void;
  openWithView(view?: RailView, reply?: TracedReply | null): void;
}

/**
 * Pulls a width to the nearer bound: 900 gives 520, 100 gives 280. NaN would pass through both
 * calls, so callers have to rule it out first.
 */
const clampWidth = (width: number) => Math.min(MAX_WIDTH, Math.max(MIN_WIDTH, width));

/**
 * A missing or non-numeric entry parses to NaN and gives 320. A stored number is clamped again,
 * since the bounds may differ from those it was saved under.
 */
function readRailWidth(): number {
  const stored = Number.parseInt(localStore.get(WIDTH_KEY) ?? "", 10);
  return Number.isNaN(stored) ? DEFAULT_WIDTH : clampWidth(stored);
}

const RightRailContext = createContext<RightRailState | null>(null);

export function RightRailProvider({ children }: { children: ReactNode }) {
  const isMobile = useIsMobile();
  // Read once, at the first render: a later change of `isMobile` neither opens nor closes the
  // rail.
  const [open, setOpen] = useState(() => !isMobile && localStore.get(OPEN_KEY) === "1");
  const [view, setView] = useState<RailView>("trace");
  const [width, setWidth] = useState(readRailWidth);
  const [traceMsg, setTraceMsg] = useState<TracedReply | null>(null);
  const [compactDisabled, setCompactDisabled] = useState(false);

  useEffect(() => localStore.set(OPEN_KEY, open ? "1" : "0"), [open]);
  useEffect(() => localStore.set(WIDTH_KEY, String(width)), [width]);

  // State setters keep their identity, so the empty dependency list is sound as long as no action
  // reads state directly. That is why `toggle` works from the previous value.
  const actions = useMemo(
    () => ({
      setOpen,
      setView,
      setTraceMsg,
      setCompactDisabled,
      toggle: () => setOpen((wasOpen) => !wasOpen),
      // Calls the raw state setter, not itself. Consumers get only this clamped one.
      setWidth: (next: number) => setWidth(clampWidth(next)),
      openWithView(nextView?: RailView, reply?: TracedReply | null) {
        if (nextView) setView(nextView);
        // Undefined keeps the reply shown so far, while null clears it.
        if (reply !== undefined) setTraceMsg(reply);
        setOpen(true);
      },
    }),
    [],
  );

  useWindowEvent<KeyboardEvent>("keydown", (event) => {
    if (isMobile || event.key !== "\\" || !(event.ctrlKey || event.metaKey)) return;
    event.preventDefault();
    actions.toggle();
  });
  useWindowEvent<CustomEvent<{ open?: unknown } | null>>("dw:rightrail-set-open", ({ detail }) => {
    // Anything but a real boolean is ignored, also an event without detail, whose `detail` is
    // null.
    if (typeof detail?.open === "boolean") setOpen(detail.open);
  });

  // Keeps the same object until a listed value changes, so that a render of the provider alone
  // does not re-render every consumer.
  const state = useMemo(
    () => ({ open, view, width, traceMsg, compactDisabled, ...actions }),
    [open, view, width, traceMsg, compactDisabled, actions],
  );
  return <RightRailContext value={state}>{children}</RightRailContext>;
}

export function useRightRail(): RightRailState {
  // Null is the context's default, so it means that no provider stands above the caller.
  const state = useContext(RightRailContext);
  if (!state) throw new Error("useRightRail must be used within RightRailProvider");
  return state;
}
