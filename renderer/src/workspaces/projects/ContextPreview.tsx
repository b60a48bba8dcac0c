/** What the project would add to a conversation, and the memories that could be added. */
import { Check, Plus } from "lucide-react";
import { toolLabel } from "#common/toolNames.ts";
import { AlertLine, LoadingState, SvgIcon, useLoad } from "#ui/index.ts";
import { projectsBridge } from "../../lib/bridge/index.ts";
import { formatCount } from "../../lib/format.ts";

const CANDIDATES = 30;

interface ContextPreviewInput {
  projectId: string;
  /** The preview is read again whenever the projects were. */
  revision: number;
  /**
   * While set, no candidate can be clicked, whether it is included or not.
   */
  locked: boolean;
  /**
   * `included` is the state before the click, not the wanted one: a click on a candidate marked
   * "Included" passes true, and the receiver has to turn it round.
   */
  onPin(memoryId: string, included: boolean): void;
}

/**
 * Keeps no choice of its own. A click is only reported through `onPin`, and the tick, the pressed
 * state and the wording all follow `item.included` in the loaded data, so a row changes only when
 * other data comes in.
 */
export function ContextPreview({ projectId, revision, locked, onPin }: ContextPreviewInput) {
  const ask = () => projectsBridge.preview(projectId, CANDIDATES);
  const { data, error, loading, reload } = useLoad(ask, { key: projectId, revision });
  // An error empties the list even if data is at hand, while undefined means that nothing has been
  // read yet. The notice about no candidates therefore asks for a length of exactly 0, which
  // undefined does not meet, and for no error, since the empty list made here would otherwise pass
  // for a real answer.
  const items = error ? [] : data?.items;

  return (
    <section className="context-preview" aria-label="Context preview">
      <header>
        <h3 className="heading">Context preview</h3>
        <p className="note">
          <strong>~{data ? formatCount(data.tokenEstimate) : "—"}</strong> estimated tokens
        </p>
      </header>
      {error && <AlertLine onRetry={() => void reload()}>{error.message}</AlertLine>}
      {loading && <LoadingState inline label="Shaping project context…" />}
      {data?.truncated && (
        <p className="note">The preview is bounded. The original memories remain unchanged.</p>
      )}
      {!loading && !error && items?.length === 0 && (
        <p>
          <strong className="heading">No memory candidates</strong>
          <br />
          Capture conversations in Memory, then return here to include them.
        </p>
      )}
      <ul>
        {items?.map((item) => (
          <li key={item.id}>
            <button
              type="button"
              className="memory-candidate"
              aria-pressed={item.included}
              disabled={locked}
              onClick={() => onPin(item.id, item.included)}
            >
              <SvgIcon of={item.included ? Check : Plus} small />
              <strong>{item.title}</strong>
              <em>{item.included ? "Included" : "Available"}</em>
              <span>{item.excerpt || "No local excerpt available."}</span>
              <small>
                {toolLabel(item.tool)} · ~{formatCount(item.tokenEstimate)} tokens
              </small>
            </button>
          </li>
        ))}
      </ul>
    </section>
  );
}
