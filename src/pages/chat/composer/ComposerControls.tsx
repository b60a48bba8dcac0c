/** The row of controls under the message box, in the phone's layout, the simple one and the full one. */

import { Paperclip, Settings2, SlidersHorizontal } from "lucide-react";
import { Suspense, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { ATTACHMENT_LIMITS } from "#common/chat/attachmentLimits.ts";
import { Button, cx, IconButton, SvgIcon } from "#ui/index.ts";
import { ALLOWED_FILES } from "../../../lib/chat/attachments.ts";
import { compactTokens } from "../../../lib/chat/formats.ts";
import { estimateFileTokens, estimateTokens } from "../../../lib/chat/modeCosts.ts";
import { lazyPart } from "../../../lib/lazyPage.ts";
import { setComposerView } from "../../../lib/preferences/composerView.ts";
import { attachFiles } from "../controller/attachFiles.ts";
import { useToggleTrace } from "../controller/useInspector.ts";
import { ComposerModelPicker } from "../models/ComposerModelPicker.tsx";
import { ModePicker } from "../settings/ModePicker.tsx";
import { useChatPage, useConversationState, usePageState } from "../state/context.ts";
import { PrivacyModePicker } from "./PrivacyModePicker.tsx";
import { SendButton } from "./SendButton.tsx";
import { useComposerLayout } from "./useComposerLayout.ts";

/**
 * Draws the row under the message box and decides by layout which controls stand in it directly
 * and which move into a sheet. Whether the settings or options are open and whether a refinement
 * runs comes from the parent through props, as other parts of the composer need it too; only the
 * tools sheet's state is kept here. Dictation, Refine and ToolsSheet share one module, which is
 * fetched once, whichever of them shows first.
 */
const Dictation = lazyPart(async () => ({ default: (await import("./draftTools.tsx")).Dictation }));
const Refine = lazyPart(async () => ({ default: (await import("./draftTools.tsx")).Refine }));
const ToolsSheet = lazyPart(async () => ({ default: (await import("./draftTools.tsx")).ToolsSheet }));
const OptionsSheet = lazyPart(() => import("../settings/OptionsSheet.tsx"));

/**
 * How long the estimate must stay unchanged before it is shown.
 */
const SIZE_DELAY_MS = 150;
const ATTACH_TIP = `Attach file — up to ${ATTACHMENT_LIMITS.maxFiles} files, ${ATTACHMENT_LIMITS.maxTotalMib} MB total. ${ALLOWED_FILES}.`;

function RequestSize() {
  // A draft of nothing but white space counts as 0, even with files attached, so the figure
  // appears only once there is text.
  const tokens = usePageState(({ input, attachments }) =>
    /\S/.test(input) ? estimateTokens(input.length) + estimateFileTokens(attachments) : 0,
  );
  // Trails behind `tokens`: the live value decides whether a figure shows at all, this one which
  // figure it is.
  const [settled, setSettled] = useState(0);
  // Each change drops the timer before it. If the estimate goes from 40 to 41 to 42 within 150 ms,
  // only 42 gets through. A 0 is taken over without the delay, so the next draft does not begin
  // with the figure of the last one.
  useEffect(() => {
    const timer = setTimeout(() => setSettled(tokens), tokens ? SIZE_DELAY_MS : 0);
    return () => clearTimeout(timer);
  }, [tokens]);
  return (
    <span className="note composer__size">
      {tokens > 0 && settled > 0 && (
        <>
          <span className="unseen">Estimated request size: </span>
          <span>{`~${compactTokens(settled)} tokens`}</span>
        </>
      )}
    </span>
  );
}

/**
 * useToggleTrace is a hook that returns the click handler, so it has to be called while rendering.
 * Wrapped in an arrow function it would run on the click and break React's rules.
 */
function TraceButton() {
  return (
    <Button small variant="quiet" title="Show logs and execution trace (⌘.)" onClick={useToggleTrace()}>
      Trace
    </Button>
  );
}

/**
 * The mode picker and the "Controls" switch act through state and props, but "Run settings" only
 * sends an event to the window. Whoever listens must use exactly the same event name.
 */
function ExpertControls({
  settingsOpen,
  onToggleSettings,
}: {
  settingsOpen: boolean;
  onToggleSettings(): void;
}) {
  return (
    <>
      <ModePicker />
      <Button small variant="quiet" aria-expanded={settingsOpen} onClick={onToggleSettings}>
        Controls
      </Button>
      <IconButton
        label="Run settings"
        title="Run settings: model, temperature, length, web search, instructions"
        icon={Settings2}
        onClick={() => window.dispatchEvent(new Event("dw:toggle-run-settings"))}
      />
    </>
  );
}

export interface ComposerControlsProps {
  settingsOpen: boolean;
  onToggleSettings(): void;
  /** The conversation's further options are asked for: in the model picker, or in a sheet on a phone. */
  optionsOpen: boolean;
  /**
   * Used in this row only on a phone, where the tools sheet offers it.
   */
  onOptionsOpen(): void;
  /**
   * Serves both holders of the options, the model picker and the phone's sheet.
   */
  onOptionsClose(): void;
  isRefining: boolean;
  /**
   * Handed to Refine and to the tools sheet as their `onBusyChange`, so either of them can lock
   * the draft.
   */
  onRefiningChange(isRefining: boolean): void;
}

export function ComposerControls(props: ComposerControlsProps) {
  const { optionsOpen, onOptionsOpen, onOptionsClose, isRefining, onRefiningChange } = props;
  const page = useChatPage();
  const { isMobile, isExpert, focused } = useComposerLayout();
  const isLoading = useConversationState(({ phase }) => phase === "loading");
  // Opened by the "Tools" button on a phone and by the paperclip in the simple layout. The full
  // layout shows no sheet, as its tools stand in the row.
  const [toolsOpen, setToolsOpen] = useState(false);
  const fileInput = useRef<HTMLInputElement>(null);
  /** "Advanced options" or "Basic options": each takes the other's place. */
  const viewButton = useRef<HTMLButtonElement>(null);
  // The file input is hidden, so the paperclip and the sheet's attach entry open its dialog
  // through this click.
  const chooseFiles = () => fileInput.current?.click();
  const changeView = (view: "focused" | "full") => {
    // Without flushSync the new view might not be drawn yet on the next line. The ref would still
    // hold the pressed button, and the focus would be lost when that one disappears.
    flushSync(() => setComposerView(view));
    viewButton.current?.focus();
  };
  // Built once because its place differs: before the privacy menu in the simple layout, after it
  // in the full one, and nowhere on a phone. It holds the options unless an expert uses the full
  // layout, where the row has controls of its own.
  const modelPicker = (
    <ComposerModelPicker
      holdsOptions={focused || !isExpert}
      optionsOpen={optionsOpen}
      onOptionsClose={onOptionsClose}
    />
  );

  return (
    <div className={cx("composer__row", focused && "composer__row--focused")}>
      <input
        ref={fileInput}
        type="file"
        multiple
        hidden
        onChange={({ target }) => {
          // The files are copied into an array first, because emptying the input's value below
          // also empties its own list. A missing list becomes an empty one.
          attachFiles(page, [...(target.files ?? [])]);
          // The same file can be chosen again.
          target.value = "";
        }}
      />
      <span className="composer__tools">
        <IconButton
          label="Attach file"
          title={ATTACH_TIP}
          icon={Paperclip}
          onClick={focused && !isMobile ? () => setToolsOpen(true) : chooseFiles}
        />
        <Suspense>{!focused && <Dictation />}</Suspense>
        {isMobile && (
          <>
            <Button
              small
              variant="quiet"
              aria-label="Open composer tools"
              disabled={isLoading}
              onClick={() => setToolsOpen(true)}
            >
              <SvgIcon of={SlidersHorizontal} small /> Tools
            </Button>
            <PrivacyModePicker />
          </>
        )}
        {!focused && (
          <>
            {isExpert && <ExpertControls {...props} />}
            <Button
              ref={viewButton}
              small
              variant="quiet"
              title="Back to the simple composer"
              onClick={() => changeView("focused")}
            >
              Basic options
            </Button>
            <TraceButton />
          </>
        )}
      </span>
      <span className="composer__choices">
        {isExpert && <RequestSize />}
        {focused && !isMobile && (
          <>
            {modelPicker}
            <PrivacyModePicker />
            <Button
              ref={viewButton}
              small
              variant="quiet"
              title="Show modes, Controls, Run settings and Trace"
              onClick={() => changeView("full")}
            >
              Advanced options
            </Button>
          </>
        )}
        {!focused && (
          <>
            <PrivacyModePicker />
            {modelPicker}
            <Suspense>{isExpert && <Refine onBusyChange={onRefiningChange} />}</Suspense>
          </>
        )}
        <SendButton locked={isRefining} />
      </span>
      <Suspense>
        {focused && toolsOpen && (
          <ToolsSheet
            onClose={() => setToolsOpen(false)}
            onAttach={chooseFiles}
            onOptions={isMobile ? onOptionsOpen : undefined}
            onBusyChange={onRefiningChange}
          />
        )}
        {isMobile && optionsOpen && <OptionsSheet onClose={onOptionsClose} />}
      </Suspense>
    </div>
  );
}
