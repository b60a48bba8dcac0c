/** The chat: one conversation with one model or several, and everything that decides how it is answered. */

import { ArrowUpRight } from "lucide-react";
import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef, useState } from "react";
import { shortcutKey } from "#ui/helpers/shortcutKey.ts";
import { Button, cx, focusAfterWait, SvgIcon } from "#ui/index.ts";
import type { ChatWorkbenchInput } from "../../app/workspaceInputs.ts";
import type { Project } from "../../lib/bridge/index.ts";
import { lazyScreen } from "../../lib/lazyScreen.tsx";
import { DesktopPlaneBadge } from "../../planes/DesktopPlaneBadge.tsx";
import { SMART_CHAT_FACTS } from "../../planes/planes.ts";
import { usePrivatePlane } from "../../planes/usePrivatePlane.ts";
import type { ArtifactDialogInput } from "../library/ArtifactDialog.tsx";
import { Composer } from "./Composer.tsx";
import { ContextRibbon } from "./ContextRibbon.tsx";
import { strategyInForce, type ThreadEntry } from "./chatState.ts";
import { Dictation } from "./dictation/Dictation.tsx";
import { OutgoingPreview, WireXray } from "./Previews.tsx";
import { ProjectNote, Prompts } from "./Prompts.tsx";
import { isPrivatePlane, planeToChatMode, strategyLabel } from "./preferences.ts";
import { ChatControlStrip } from "./strip/ControlStrip.tsx";
import { Thread } from "./thread/Thread.tsx";
import { useChat, useWorkbench, WorkbenchContext } from "./useChat.ts";
import { createWorkbench, type Workbench } from "./workbench.ts";
import "./chat.css";

const ArtifactDialog = lazyScreen<ArtifactDialogInput>(() => import("../library/ArtifactDialog.tsx"));

/** What the chat has on the screen, or had there last. */
let screen: Pick<ChatWorkbenchInput, "onTrace"> & {
  /**
   * Null means that the projects are known and none is active; undefined means that this is not
   * known, because they are loading or failed to load.
   */
  project: Project | null | undefined;
  composer: RefObject<HTMLTextAreaElement | null>;
};

/**
 * One workbench for the whole window, kept outside React so that it survives the unmounting of the
 * page.
 */
let open: Workbench | undefined;
/** It lives as long as the window: a look at another page must not end a conversation. */
function openWorkbench(): Workbench {
  if (open) return open;
  // These callbacks are made once but outlive many renderings. They therefore read screen at the
  // time of the call and reach the latest props and text field, not those of the first rendering.
  open = createWorkbench({
    onTrace: (trace) => screen.onTrace(trace),
    activeProject: () => screen.project,
    focusComposer: (hasWaited) =>
      void requestAnimationFrame(() => {
        // Read inside the frame, when React has had time to draw the field. It is null while the
        // chat is not on the screen, and then nothing is focused.
        const { current } = screen.composer;
        if (hasWaited) focusAfterWait(current);
        else current?.focus();
      }),
  });
  // Placed behind the early return above, so it runs once, however often the page is opened.
  open.start();
  return open;
}

export default function ChatWorkbench({ projectState, onProjectsChanged, onTrace }: ChatWorkbenchInput) {
  const project = projectState.projects.find(({ active }) => active);
  const composer = useRef<HTMLTextAreaElement>(null);
  // While projects load without an active one, the project is passed on as undefined; once they
  // are loaded without one it is null. An active project that is already listed is used in either
  // case.
  const isKnown = !projectState.loading && !projectState.error;
  // Set during rendering and ahead of openWorkbench, since the workbench may ask for the project
  // or the text field as soon as it exists.
  screen = { project: project ?? (isKnown ? null : undefined), onTrace, composer };
  const workbench = openWorkbench();
  // Ahead of the control strip, whose control gets the focus where the palette has named one.
  useLayoutEffect(() => workbench.enter(), [workbench]);

  const [xrayOpen, setXrayOpen] = useState(false);
  // The updater form needs no current value, so the callback stays the same and the key listener
  // below is not attached anew at each toggle.
  const toggleXray = useCallback(() => setXrayOpen((open) => !open), []);
  useEffect(() => {
    const press = (event: KeyboardEvent) => {
      // Alt+X toggles the view from anywhere in the window. The default is prevented only for this
      // chord, so that other keys still type.
      if (!event.altKey || shortcutKey(event) !== "x") return;
      event.preventDefault();
      toggleXray();
    };
    window.addEventListener("keydown", press);
    return () => window.removeEventListener("keydown", press);
  }, [toggleXray]);

  // The answer about to be saved as an artifact. The dialog is mounted exactly while this is set,
  // so each opening starts from fresh initial values.
  const [source, setSource] = useState<ThreadEntry | null>(null);

  return (
    <WorkbenchContext value={workbench}>
      <Room>
        <Head project={project} />
        <Thread onSaveArtifact={setSource} />
        <div className="writing-place">
          <div className="writing-desk">
            <ChatControlStrip />
            <Prompts />
            <ProjectNote projectState={projectState} onProjectsChanged={onProjectsChanged} />
            <ContextRibbon project={project} xrayOpen={xrayOpen} onToggleXray={toggleXray} />
            {xrayOpen && <WireXray />}
            <OutgoingPreview projectId={project?.id} />
            <Speaking />
            <Composer inputRef={composer} />
          </div>
        </div>
        {source && <SaveArtifact source={source} onDone={() => setSource(null)} />}
      </Room>
    </WorkbenchContext>
  );
}

/**
 * Asks only whether the thread has entries, not for the entries themselves. The children come in
 * as a prop, so when the class changes with the first message React need not draw them again.
 */
function Room({ children }: { children: React.ReactNode }) {
  const active = useChat((state) => state.thread.length > 0);
  return (
    <section className={cx("chat-workbench", active && "chat-workbench--active")} aria-label="Chat">
      {children}
    </section>
  );
}

/**
 * The line with strategy and context appears once the conversation has begun. A private plane is
 * shown as usePrivatePlane reports it, not as the state names it.
 */
function Head({ project }: { project: Project | undefined }) {
  const { changeMode, newConversation } = useWorkbench();
  const contextPlane = useChat((state) => state.contextPlane);
  const privatePlane = usePrivatePlane();
  const contextEnabled = useChat((state) => state.contextEnabled);
  const strategy = useChat(strategyInForce);
  const active = useChat((state) => state.thread.length > 0);
  // Switched-off memory comes first, so an active project is not named when its context is not
  // used. Otherwise the project title is shown, and without a project the personal context.
  const context = !contextEnabled
    ? "Memory off — the model sees only this conversation"
    : project
      ? `Context from ${project.title}`
      : "Personal context enabled";
  return (
    <header className="workspace-head">
      <DesktopPlaneBadge
        plane={isPrivatePlane(contextPlane) ? privatePlane : contextPlane}
        facts={contextPlane === "cloud" ? SMART_CHAT_FACTS : undefined}
        onChangePlane={(target) => changeMode(planeToChatMode(target))}
      />
      {active && (
        <p className="workspace-head__line">
          {strategyLabel(strategy)} · {context}
        </p>
      )}
      <Button variant="quiet" small onClick={newConversation}>
        New conversation <SvgIcon of={ArrowUpRight} small />
      </Button>
    </header>
  );
}

/**
 * Words that a failure or the closing of the page cuts off go back to the draft. With "tomorrow"
 * already typed, "Buy milk" is put in front of it, with a blank line between. The function can be
 * passed on bare because it does not use this.
 */
function Speaking() {
  const { applySharedSettings, draft, sendChatTurn } = useWorkbench();
  return (
    <Dictation
      disabled={useChat((state) => state.busy)}
      onSend={sendChatTurn}
      onApplyCommand={applySharedSettings}
      onWordsLeft={draft.giveBack}
    />
  );
}

/**
 * An answer without a vendor, or with an empty one, gets the fallback name in its description and
 * only the tag "chat". Closing and saving both end in onDone, which clears the source and so
 * removes the dialog.
 */
function SaveArtifact({ source, onDone }: { source: ThreadEntry; onDone(): void }) {
  const vendor = source.meta?.vendor;
  return (
    <ArtifactDialog
      initial={{
        kind: "prompt",
        name: "Saved response",
        description: `${vendor || "Corvane"} response saved from Chat`,
        content: source.content,
        tags: vendor ? ["chat", vendor] : ["chat"],
      }}
      onClose={onDone}
      onSaved={onDone}
    />
  );
}
