/** Two looks at what a message is before it is sent: side by side, and as private mode would shape it. */
import { useMemo } from "react";
import { Button } from "../../../../ui/index.ts";
import { useDraftText } from "./draft.ts";
import { outgoingText } from "./outgoingText.ts";
import { isPrivatePlane } from "./preferences.ts";
import { useChat, useWorkbench } from "./useChat.ts";

export function WireXray() {
  const draft = useDraftText(useWorkbench().draft);
  const isPrivate = useChat((state) => isPrivatePlane(state.contextPlane));
  const outgoing = useMemo(() => outgoingText(draft), [draft]);
  return (
    <section className="wire-xray" aria-label="Wire X-Ray Privacy Split View">
      <div>
        <h3 className="field__label">What You See Locally</h3>
        <pre>{draft || "(Empty draft)"}</pre>
      </div>
      <div>
        <h3 className="field__label">What Leaves Your Device</h3>
        <pre>{outgoing || "(Empty draft)"}</pre>
        {!isPrivate && <p className="note">Preview only. Your message is sent as you typed it.</p>}
      </div>
    </section>
  );
}

export function OutgoingPreview() {
  const workbench = useWorkbench();
  const blank = !useDraftText(workbench.draft).trim();
  const isPrivate = useChat((state) => isPrivatePlane(state.contextPlane));
  const busy = useChat((state) => state.busy);
  const preview = useChat((state) => state.preview);
  if (!isPrivate) return null;
  return (
    <div className="outgoing-preview">
      <Button variant="quiet" small disabled={busy || blank} onClick={() => void workbench.previewOutgoing()}>
        Preview what will be sent
      </Button>
      {preview && (
        // biome-ignore lint/a11y/useSemanticElements: it shows, and asks for nothing
        <div role="group" aria-label="Prompt after local redaction">
          <pre>{preview.prompt}</pre>
          <p className="row note">
            {preview.sourceCount} local sources used · {preview.redactions} sensitive items hidden
            <Button variant="quiet" small onClick={() => workbench.store.setState({ preview: null })}>
              Close preview
            </Button>
          </p>
        </div>
      )}
    </div>
  );
}
