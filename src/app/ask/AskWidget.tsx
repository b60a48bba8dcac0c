/** "Ask Corvane": the floating help for questions about the product and one's own use, and for bug reports. */
import "./ask.css";
import { Sparkle, X } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import { useLocation } from "react-router";
import { Button, cx, IconButton, isComposingKey, SvgIcon, sessionStore, Tabs } from "#ui/index.ts";
import { installErrorCapture } from "../../lib/api/diagnostics.ts";
import { config } from "../../lib/config.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { AskConversation } from "./AskConversation.tsx";
import { BugForm } from "./BugForm.tsx";
import { buildIssueReportUrl } from "./issueReportUrl.ts";
import { lastMessagesOf, useAskConversation } from "./useAskConversation.ts";
import { type BugContext, useBugReport } from "./useBugReport.ts";
import { useHiddenByScrolling } from "./useHiddenByScrolling.ts";

/**
 * Kept in the session storage, so a dismissal lasts as long as the tab's session.
 */
const DISMISSED_KEY = "corvane.askWidget.dismissed";

const MODES = [
  { value: "docs", label: "Docs" },
  { value: "data", label: "My data" },
  { value: "bug", label: "Report bug" },
] as const;

/**
 * Derived from the tabs, so a new entry in `MODES` widens the type, and the panel then has to
 * decide what to show for it.
 */
type AskMode = (typeof MODES)[number]["value"];

/**
 * Owns whether the help is dismissed or open; the conversation and the report belong to the panel.
 */
export default function AskWidget() {
  const userId = authStore((state) => state.user?.id);
  const [dismissed, setDismissed] = useState(() => sessionStore.get(DISMISSED_KEY) === "true");
  const [open, setOpen] = useState(false);
  const hiddenByScrolling = useHiddenByScrolling();
  const launcher = useRef<HTMLButtonElement>(null);
  // Runs once at mounting, so capture starts before the panel is first opened, and even when the
  // widget was dismissed earlier. Like the other hooks it stands above the early return, because
  // React needs the same hooks in each render.
  useEffect(installErrorCapture, []);
  if (dismissed) return null;

  // The stored value counts for later mounts, the state for this one, which has read the store
  // only once.
  const dismiss = () => {
    sessionStore.set(DISMISSED_KEY, "true");
    setDismissed(true);
  };
  // Closing removes the control that has the focus, so the focus goes back to the button that
  // opened the panel.
  const close = () => {
    setOpen(false);
    launcher.current?.focus();
  };
  // Scrolling hides the launcher only while the panel is closed; an open panel keeps its button in
  // view.
  return (
    <aside className="ask" aria-label="Ask Corvane">
      <div className={cx("sheet ask__launcher", hiddenByScrolling && !open && "ask__launcher--away")}>
        <Button ref={launcher} variant="quiet" small aria-expanded={open} onClick={() => setOpen(!open)}>
          <SvgIcon of={Sparkle} small /> Ask Corvane
        </Button>
        <IconButton label="Dismiss Ask Corvane" title="Dismiss for this session" icon={X} onClick={dismiss} />
      </div>
      <AskPanel open={open} userId={userId} onClose={close} />
    </aside>
  );
}

/** Stays mounted while closed, so that the conversation and the form's contents are there at the next opening. */
function AskPanel({ open, userId, onClose }: { open: boolean; userId: string | undefined; onClose(): void }) {
  const { pathname } = useLocation();
  const [mode, setMode] = useState<AskMode>("docs");
  const conversation = useAskConversation();
  // What a bug report may take along from the conversation. It is held apart from the
  // conversation, which is empty again by the time the form is shown.
  const [bugContext, setBugContext] = useState<BugContext>({ messages: [], sessionId: null });
  const report = useBugReport(userId, bugContext);
  // Comes after the hooks, whose state is thereby kept while nothing is drawn. The conversation's
  // view does go away, and so focuses its field at each opening.
  if (!open) return null;

  // Going from Docs with two messages to the report copies them and then clears the list. Back to
  // Docs and again to the report, the list is empty, so the earlier copy stays.
  const switchAskMode = (next: AskMode) => {
    // Each switch empties the conversation, and the last one is meant.
    if (next === "bug" && conversation.messages.length > 0) {
      // The session id is taken together with the messages, so that both describe the same
      // conversation.
      setBugContext({
        messages: lastMessagesOf(conversation.messages),
        sessionId: conversation.docsSessionId,
      });
    }
    setMode(next);
    // Docs and usage questions share one list, so it is emptied to keep answers of one mode out of
    // the other.
    conversation.clear();
    report.clearStatus();
  };
  // Built in each render from the current path, so the link names the page the user is on; it is
  // shown only when a repository is configured.
  const issueUrl = buildIssueReportUrl({
    repoUrl: config.feedbackRepoUrl,
    appVersion: config.buildVersion,
    userAgent: navigator.userAgent,
    route: pathname,
  });
  // The tabs need a signed-in user; a visitor without an account sees the docs mode the panel
  // starts with. Key presses bubble up from whatever control has the focus, so one handler serves
  // them all, and an Escape that ends a composition does not close the panel.
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape is heard from the controls inside
    <div
      className="sheet ask__panel"
      onKeyDown={(event) => event.key === "Escape" && !isComposingKey(event) && onClose()}
    >
      <div className="ask__head">
        <h2 className="named">Ask Corvane</h2>
        {config.feedbackRepoUrl && (
          <a className="note" href={issueUrl} target="_blank" rel="noopener noreferrer">
            Report a bug
          </a>
        )}
        {config.supportEmail && (
          <a className="note" href={`mailto:${config.supportEmail}`}>
            Contact
          </a>
        )}
        <IconButton label="Close" icon={X} onClick={onClose} />
      </div>
      {userId && <Tabs label="Help options" options={MODES} value={mode} onPick={switchAskMode} />}
      {mode === "bug" ? (
        <BugForm report={report} />
      ) : (
        <AskConversation mode={mode} conversation={conversation} onLeave={onClose} />
      )}
    </div>
  );
}
