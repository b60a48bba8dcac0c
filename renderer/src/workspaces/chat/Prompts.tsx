/** What stands between a message and its way out: a limit, a refusal, a change that waits for a yes. */
import { useContext } from "react";
import { Button, LinkButton, Notice, useAction } from "#ui/index.ts";
import { requestControlFocus } from "../../app/controlFocus.ts";
import { OpenSettings } from "../../app/openSettings.ts";
import type { ChatWorkbenchInput } from "../../app/workspaceInputs.ts";
import { projectsBridge } from "../../lib/bridge/index.ts";
import { type ChatState, findHome, isAnonymous } from "./chatState.ts";
import { isPrivatePlane } from "./preferences.ts";
import { settingsChangeText } from "./sharedSettings.ts";
import { exceededLabel } from "./spending/limits.ts";
import { usdText } from "./spending/texts.ts";
import { useChat, useWorkbench } from "./useChat.ts";

/**
 * The four notices do not know of each other. Each reads its own part of the chat state and draws
 * nothing while that is empty, so several can stand here at once.
 */
export function Prompts() {
  return (
    <>
      <OverLimit />
      <BlockNotice />
      <PendingChange />
      <Failure />
    </>
  );
}

/**
 * The next question goes by the active project and takes its chat there. Another device may have chosen that project, and
 * what was said for one client would go along with the questions about another.
 */
export function ProjectNote({
  projectState: { projects, stale },
  onProjectsChanged,
}: Pick<ChatWorkbenchInput, "projectState" | "onProjectsChanged">) {
  // Undefined before a saved turn, and "" when the chat belongs to no project. Both count as
  // having no home, so the note stays away.
  const home = useChat(findHome);
  const isSaved = useChat((state) => state.saveHistory);
  const { busy, error, run } = useAction();
  // May be undefined although home is set; the note then speaks of "this chat" and offers no way
  // to stay.
  const own = projects.find(({ id }) => id === home);
  // Its own one may have been deleted, or stand beyond the end of the list.
  if (!home || own?.active || !isSaved || projects.length === 0) return null;
  // With no project marked active, the next question goes to "Personal".
  const active = projects.find((project) => project.active)?.title ?? "Personal";
  // The order matters: the list is read again only once the activation has gone through. If that
  // fails, the reload is skipped and the error from useAction stands in the note.
  const stay = async () => {
    await projectsBridge.activate(home);
    await onProjectsChanged();
  };
  return (
    <Notice
      role="status"
      action={
        own && (
          <LinkButton disabled={busy || stale} onClick={() => void run(stay)}>
            Stay in “{own.title}”
          </LinkButton>
        )
      }
    >
      {own && `This chat belongs to “${own.title}”. `}Your next question takes {own ? "it" : "this chat"} to “
      {active}”, which is active.
      {error && ` ${error}`}
    </Notice>
  );
}

/**
 * "Send anyway" sends the text that was held back, not what stands in the composer by now, and
 * confirms the limit for that call. "Cancel" only forgets the waiting turn.
 */
function OverLimit() {
  const { store, sendChatTurn } = useWorkbench();
  // Its own reason is shown first if there is one, then the estimate against the limit, and a
  // general sentence if there is no estimate either.
  const waiting = useChat((state) => state.overLimit);
  const high = useChat((state) => state.estimateState.estimate?.cost_high_usd);
  // Asked apart from the amount, because high is undefined both without an estimate and when an
  // estimate has no upper cost.
  const hasEstimate = useChat((state) => state.estimateState.estimate !== null);
  const limit = useChat((state) => state.limits?.per_message_usd);
  if (!waiting) return null;
  return (
    <Notice
      kind="warning"
      role="group"
      aria-label="Confirm over spending limit"
      title={`Over your ${exceededLabel(waiting.exceeded)} limit`}
      action={
        <>
          <Button
            variant="send"
            small
            onClick={() => void sendChatTurn(waiting.text, { confirmOverLimit: true })}
          >
            Send anyway
          </Button>
          <Button variant="quiet" small onClick={() => store.setState({ overLimit: null })}>
            Cancel
          </Button>
        </>
      }
    >
      <span role="alert">
        {waiting.reason ? (
          waiting.reason
        ) : hasEstimate ? (
          <>
            This message may cost up to <span className="cost">{usdText(high)}</span>; your limit is{" "}
            {usdText(limit)}.
          </>
        ) : (
          "This message may cost more than your limit."
        )}
      </span>
    </Notice>
  );
}

function BlockNotice() {
  // The link to the limits is left out only if the notice names an exceeded limit for which
  // exceededLabel has no words. A notice that names none keeps it.
  const notice = useChat((state) => state.blockNotice);
  if (!notice) return null;
  // Budgets are set elsewhere; the reason says where.
  const isOwnLimit = !notice.exceeded || exceededLabel(notice.exceeded) !== "";
  return (
    <Notice
      kind="error"
      role="alert"
      title="Message not sent"
      action={
        isOwnLimit && (
          <LinkButton onClick={() => requestControlFocus("limits")}>Change spending limits</LinkButton>
        )
      }
    >
      {notice.reason}
    </Notice>
  );
}

/**
 * The change stays in the state until it is applied or cancelled, so after a failed "Apply" the
 * question still stands and can be answered again.
 */
function PendingChange() {
  const { store, applyPendingChange } = useWorkbench();
  const change = useChat((state) => state.pendingChange);
  // Locks "Apply" alone; the change can still be cancelled while something runs.
  const busy = useChat((state) => state.busy);
  // Signed out, the title speaks of this computer; with an account, of every device.
  const anonymous = useChat(isAnonymous);
  if (!change) return null;
  return (
    <Notice
      role="group"
      aria-label="Confirm shared settings change"
      title={anonymous ? "Apply on this computer?" : "Apply to every device?"}
      action={
        <>
          <Button variant="primary" small disabled={busy} onClick={() => void applyPendingChange()}>
            Apply
          </Button>
          <Button variant="quiet" small onClick={() => store.setState({ pendingChange: null })}>
            Cancel
          </Button>
        </>
      }
    >
      {settingsChangeText(change)}
    </Notice>
  );
}

/**
 * The text comes from error and the button from missing. "Retry" stands here only when missing is
 * null.
 */
function Failure() {
  const error = useChat((state) => state.error);
  const missing = useChat((state) => state.missing);
  const mayAskAccount = useChat(accountMayAnswer);
  // An empty error hides the notice whatever missing holds, so clearing error is enough to close
  // it.
  if (!error) return null;
  return (
    <Notice
      kind="error"
      role="alert"
      title={missing === "account" ? "Sign-in required" : "Turn not sent"}
      action={<WayOut missing={missing} />}
    >
      {error}
      {mayAskAccount && " Or use Smart mode, where your account's service may have a model for you."}
    </Notice>
  );
}

/** A team's key or the operator's answers for members in Smart mode alone. */
const accountMayAnswer = (state: ChatState): boolean =>
  state.missing === "provider" && isPrivatePlane(state.contextPlane) && !isAnonymous(state);

/**
 * Goes through the values of missing in turn: "account" gives the sign-in, "turn" gives nothing,
 * "provider" and "connection" lead to the settings, and null is left for "Retry".
 */
function WayOut({ missing }: { missing: ChatState["missing"] }) {
  const { store, changeMode, sendChatTurn, signIn } = useWorkbench();
  const openSettings = useContext(OpenSettings);
  const mayAskAccount = useChat(accountMayAnswer);
  // While sign-in is being opened, the button shows "Opening…" in place of its usual state.
  const opening = useChat((state) => state.openingSignIn);
  if (missing === "account")
    return (
      <Button small busy={opening && "Opening…"} onClick={() => void signIn()}>
        Sign in
      </Button>
    );
  // What failed has a button of its own, and "Retry" would send what stands in the composer.
  if (missing === "turn") return null;
  // Clears both fields together, since a missing value left behind would describe a failure that
  // is no longer shown.
  const forget = () => store.setState({ error: "", missing: null });
  // Only "provider" and "connection" come this far. The first opens the connections, the second
  // the privacy settings.
  if (missing)
    return (
      <>
        {mayAskAccount && (
          <Button
            small
            onClick={() => {
              // The old failure goes before the mode changes, as it says what private mode lacked.
              forget();
              changeMode("smart");
            }}
          >
            Use Smart mode
          </Button>
        )}
        <Button
          small
          onClick={() => {
            forget();
            openSettings(missing === "provider" ? "connections" : "privacy");
          }}
        >
          {missing === "provider" ? "Connect a vendor" : "Open Privacy"}
        </Button>
      </>
    );
  // Called without a text, so it sends what the composer holds at the click, including edits made
  // since the failure.
  return <LinkButton onClick={() => void sendChatTurn()}>Retry</LinkButton>;
}
