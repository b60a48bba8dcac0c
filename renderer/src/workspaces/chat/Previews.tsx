/** Two looks at what a message is before it is sent: side by side, and as private mode would shape it. */
import { useContext, useEffect, useState } from "react";
import { Button, useLoad } from "#ui/index.ts";
import { SettingsOpen } from "../../app/shellState.ts";
import { primaryStageBridge, privacyBridge } from "../../lib/bridge/index.ts";
import { earlierMessages } from "./chatState.ts";
import { useDraftText } from "./draft.ts";
import { isPrivatePlane } from "./preferences.ts";
import { useChat, useWorkbench } from "./useChat.ts";

/**
 * How long the draft must rest, in milliseconds, before the X-Ray asks for a new redaction.
 */
const TYPING_PAUSE_MS = 150;
/** As much as the daemon's preview takes. */
const LONGEST_PREVIEW = 10_000;

/** Asks the very code that redacts the turn: private mode's, or the daemon's. */
async function redactDraft(text: string, isPrivate: boolean): Promise<string> {
  // A blank draft has nothing to redact, so neither bridge is asked.
  if (text.trim() === "") return "";
  // Context is switched off for this call whatever the chat has chosen, because the X-Ray shows
  // the question alone; a note below it mentions the context.
  if (isPrivate)
    return (await primaryStageBridge.shapePrompt({ question: text, contextEnabled: false })).question;
  // Cut before the call, so a longer draft still gets a preview of its beginning.
  const { redactedText } = await privacyBridge.preview(text.slice(0, LONGEST_PREVIEW));
  // A draft of 12,000 characters shows its first 10,000 redacted, then "…" for the rest. One of
  // exactly 10,000 gets no "…".
  return text.length > LONGEST_PREVIEW ? `${redactedText}…` : redactedText;
}

/**
 * The left pane follows the draft at once. The right one follows text, a copy that lags behind by
 * the typing pause, and shows what redactDraft makes of it.
 */
export function WireXray() {
  const draft = useDraftText(useWorkbench().draft);
  const isPrivate = useChat((state) => isPrivatePlane(state.contextPlane));
  const contextEnabled = useChat((state) => state.contextEnabled);
  // Holds in the cloud plane alone; in the other planes the note about the account stays away even
  // if saveHistory is on.
  const isSaved = useChat((state) => state.contextPlane === "cloud" && state.saveHistory);
  const settingsOpen = useContext(SettingsOpen);
  // Starts with the present draft, so the first redaction does not wait for the pause.
  const [text, setText] = useState(draft);
  useEffect(() => {
    // The timer hands draft to setText. Another keystroke clears it first, so keys 100 ms apart
    // lead to one update, 150 ms after the last.
    const pause = setTimeout(setText, TYPING_PAUSE_MS, draft);
    return () => clearTimeout(pause);
  }, [draft]);
  // The same words can be redacted differently in another mode or after a visit to the settings,
  // so both are in the key beside the text as revision.
  const outgoing = useLoad(() => redactDraft(text, isPrivate), {
    key: [isPrivate, settingsOpen],
    revision: text,
  });

  // The right pane puts an error before the rest. It tests the live draft for emptiness, not the
  // delayed text, so clearing the composer empties it without waiting for the pause.
  return (
    <section className="wire-xray" aria-label="Wire X-Ray Privacy Split View">
      <div>
        <h3 className="field__label">What You See Locally</h3>
        <pre dir="auto">{draft || "(Empty draft)"}</pre>
      </div>
      <div>
        <h3 className="field__label">What Leaves Your Device</h3>
        <pre dir="auto">{outgoing.error?.message ?? (draft.trim() ? outgoing.data : "(Empty draft)")}</pre>
        {contextEnabled && <p className="note">Context goes along, redacted the same way.</p>}
        {isSaved && (
          <p className="note">
            Your account gets the question as you type it, unless your privacy settings keep it here.
          </p>
        )}
      </div>
    </section>
  );
}

export function PreviewButton() {
  const workbench = useWorkbench();
  const blank = !useDraftText(workbench.draft).trim();
  const isPrivate = useChat((state) => isPrivatePlane(state.contextPlane));
  const busy = useChat((state) => state.busy);
  // Stands after the hooks, since React needs them to run in the same order on each render.
  if (!isPrivate) return null;
  return (
    <Button variant="quiet" small disabled={busy || blank} onClick={() => void workbench.previewOutgoing()}>
      Preview what will be sent
    </Button>
  );
}

/**
 * Shows the prompt that previewOutgoing has left in the state, until it is closed, dropped or
 * hidden by a change of plane.
 */
export function OutgoingPreview({ projectId }: { projectId: string | undefined }) {
  // The effect below returns dropPreview as its cleanup. React runs that when the project or the
  // settings' open state changes, and when the component unmounts.
  const { store, dropPreview } = useWorkbench();
  const settingsOpen = useContext(SettingsOpen);
  // Another project brings its own instructions and memories, and the settings say what is hidden.
  // biome-ignore lint/correctness/useExhaustiveDependencies: each change of them ends what was shown before
  useEffect(() => dropPreview, [dropPreview, projectId, settingsOpen]);
  // Outside private mode this is null even if the state still holds a preview.
  const preview = useChat((state) => (isPrivatePlane(state.contextPlane) ? state.preview : null));
  // Takes the count and not the messages: earlierMessages builds a new array on each call, while
  // an unchanged number compares equal. Without a preview the thread is not searched.
  const earlier = useChat((state) => (state.preview ? earlierMessages(state).length : 0));
  if (!preview) return null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: it shows, and asks for nothing
    <div className="outgoing-preview" role="group" aria-label="Prompt after local redaction">
      <pre dir="auto">{preview.prompt}</pre>
      <p className="row note">
        {preview.sourceCount} local sources used · {preview.redactions} sensitive items hidden
        {earlier > 0 && " · This conversation's earlier messages go along, redacted the same way"}
        <Button variant="quiet" small onClick={() => store.setState({ preview: null })}>
          Close preview
        </Button>
      </p>
    </div>
  );
}
