/** The chat's inspector: a panel beside the page, on phones a sheet from the bottom. */
import "./inspector.css";
import { X } from "lucide-react";
import { type KeyboardEvent, useRef } from "react";
import { useSearchParams } from "react-router";
import { Dialog, IconButton, Tabs, useDragResize } from "#ui/index.ts";
import { MAX_WIDTH, MIN_WIDTH, useRightRail } from "../../lib/inspector/RightRailProvider.tsx";
import { mayBeStored } from "../../lib/inspector/trace.ts";
import { useIsMobile } from "../../lib/preferences/useBrowser.ts";
import { SessionLogView } from "./SessionLogView.tsx";
import { TraceView } from "./TraceView.tsx";

/**
 * Shows the logs or the trace of a chat in one of two frames, a resizable column or a bottom
 * sheet, chosen by screen size. Both frames wrap the same views, and the width, the open state,
 * the current view and the traced message all come from the provider, so they are shared with
 * whatever else uses it.
 */
const VIEWS = [
  { value: "messaging", label: "Logs" },
  { value: "trace", label: "Trace" },
] as const;

/**
 * Names the tab panel for the Tabs control as well as the element itself; the two must stay equal.
 */
const PANEL_ID = "inspector-view";
const SWIPE_TO_CLOSE_PX = 60;
/**
 * Left widens the column and right narrows it: from 400, ArrowLeft gives 420 and ArrowRight 380.
 */
const KEY_STEPS_PX: Readonly<Record<string, number>> = { ArrowLeft: 20, ArrowRight: -20 };

export const RightRailPanel = () => (useIsMobile() ? <InspectorSheet /> : <InspectorColumn />);

function InspectorColumn() {
  const { width, setWidth } = useRightRail();
  const startDrag = useDragResize(width, setWidth);
  // A key that is not in the table adds 0, so Tab or a letter leaves the width as it was.
  const resizeByKey = (event: KeyboardEvent) => setWidth(width + (KEY_STEPS_PX[event.key] ?? 0));
  return (
    <aside className="inspector inspector--column" aria-label="Inspector" style={{ inlineSize: width }}>
      <hr
        className="inspector__handle"
        aria-label="Resize inspector panel"
        aria-orientation="vertical"
        aria-valuemin={MIN_WIDTH}
        aria-valuemax={MAX_WIDTH}
        aria-valuenow={width}
        tabIndex={0}
        onMouseDown={startDrag}
        onKeyDown={resizeByKey}
      />
      <InspectorViews />
    </aside>
  );
}

/**
 * The dialog is rendered as open throughout; a close request or a swipe only tells the provider.
 */
function InspectorSheet() {
  const { setOpen } = useRightRail();
  const touchedAt = useRef(0);
  return (
    <Dialog
      open
      onOpenChange={setOpen}
      title="Inspector"
      placement="bottom"
      bare
      className="inspector inspector--sheet"
    >
      <div
        className="inspector__grab"
        onTouchStart={({ touches }) => {
          touchedAt.current = touches[0]?.clientY ?? 0;
        }}
        onTouchMove={({ touches }) => {
          // Measured from where the touch began, downwards only: from 300 the sheet closes at 361
          // but not at 360, and an upward swipe gives a negative distance.
          if ((touches[0]?.clientY ?? 0) - touchedAt.current > SWIPE_TO_CLOSE_PX) setOpen(false);
        }}
      />
      <InspectorViews />
    </Dialog>
  );
}

/**
 * The body is keyed by the view, so switching tabs builds a new element and one view's scroll
 * position does not carry over to the other.
 */
function InspectorViews() {
  const { view, setView, setOpen, traceMsg } = useRightRail();
  const [query] = useSearchParams();
  // A reply that cannot have a stored trace gets no thread id, even when the address names a
  // thread. Otherwise the trace view could take the thread's trace for that of this reply.
  const threadId = mayBeStored(traceMsg) ? query.get("thread") : null;
  return (
    <>
      <div className="inspector__head">
        <Tabs label="Inspector views" options={VIEWS} value={view} onPick={setView} panelId={PANEL_ID} />
        <IconButton label="Close inspector" icon={X} onClick={() => setOpen(false)} />
      </div>
      <div
        key={view}
        className="inspector__body"
        id={PANEL_ID}
        role="tabpanel"
        aria-label={view === "trace" ? "Trace" : "Logs"}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it
        tabIndex={0}
      >
        {view === "trace" ? <TraceView msg={traceMsg} threadId={threadId} /> : <SessionLogView />}
      </div>
    </>
  );
}
