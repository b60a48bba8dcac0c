/** Why a memory is held, where it was used, and the evidence and revisions behind it. */
import { Link } from "react-router";
import { editableText, type MemoryRecord, type MemoryRevision } from "#common/memory.ts";
import { toolLabel } from "#common/toolNames.ts";
import { Button, DescriptionList } from "#ui/index.ts";
import { Section, twoDecimals } from "../parts.tsx";

/**
 * Formats in the browser's locale and time zone, so two readers may see different text for the
 * same moment.
 */
const localTime = (time: string) => new Date(time).toLocaleString();

/**
 * Each gap has its own fallback: no `said_at` gives an empty string, no `expires_at` gives
 * "Never", and no `use_count` gives 0. Missing trust or confidence is formatted as zero by
 * `twoDecimals`. The last-used time is added only when there is one.
 */
export function WhyRemembered({ memory }: { memory: MemoryRecord }) {
  return (
    <div className="flow">
      <h2 className="heading">Why remembered?</h2>
      <DescriptionList
        pairs={[
          ["Authority: ", memory.authority],
          ["Source tool: ", memory.source_tool && toolLabel(memory.source_tool)],
          ["Said: ", memory.said_at ? localTime(memory.said_at) : ""],
          ["Trust: ", twoDecimals(memory.trust)],
          ["Confidence: ", twoDecimals(memory.confidence)],
          ["Expires: ", memory.expires_at ? localTime(memory.expires_at) : "Never"],
        ]}
      />
      <h2 className="heading">Where used?</h2>
      <p>
        {memory.use_count ?? 0} recorded retrievals
        {memory.last_used_at && ` · last ${localTime(memory.last_used_at)}`}
      </p>
    </div>
  );
}

/**
 * A record without `sources` gets an empty list, so a missing list and an empty one both show the
 * unavailable message. With one or more sources the condition yields `false`, and Section leaves
 * the paragraph out. Rows are keyed by position, since `source_id` may be absent. Only a
 * conversation source becomes a link, with its id encoded for the path; other ids appear as plain
 * code. Evidence is tested against null rather than for truthiness, so values such as 0 or false
 * still get a paragraph.
 */
export function Evidence({ memory: { sources = [] } }: { memory: MemoryRecord }) {
  return (
    <Section
      title="Evidence"
      text={
        sources.length === 0 &&
        "Source detail is temporarily unavailable. The canonical record remains accessible."
      }
    >
      <ul className="ruled-list">
        {[...sources.entries()].map(
          ([at, { source_type, authority, relation, source_id, evidence_json }]) => (
            <li key={at}>
              <div className="ruled-list__main">
                <p>
                  {source_type} · {authority} · {relation}
                </p>
                {source_id &&
                  (source_type === "conversation" ? (
                    <Link to={`/app/conversation/${encodeURIComponent(source_id)}`}>
                      Open the conversation
                    </Link>
                  ) : (
                    <code className="memory-code">{source_id}</code>
                  ))}
                {evidence_json != null && <p className="memory-quote">{editableText(evidence_json)}</p>}
              </div>
            </li>
          ),
        )}
      </ul>
    </Section>
  );
}

interface RevisionsProps {
  revisions: MemoryRevision[];
  /**
   * The revision that gets no Restore button. If undefined, no number matches it, and each listed
   * revision offers one when `onRestore` is given.
   */
  current: number | undefined;
  /** The one that a chat's reference named. */
  referenced: string | null;
  busy: boolean;
  /**
   * Leaving this undefined removes the Restore buttons altogether, whereas `busy` only disables
   * them.
   */
  onRestore: ((revision: number) => void) | undefined;
}

/**
 * Rows keep the order of `revisions`; nothing is sorted here. `revision_number` serves as the
 * React key, so it must be unique in the list. `referenced` is a string, so the number is turned
 * into text before comparing: "3" marks revision 3, while "03" or null marks none. The `||
 * undefined` drops the `aria-current` attribute from the other rows instead of writing it as
 * "false".
 */
export function RevisionHistory({ revisions, current, referenced, busy, onRestore }: RevisionsProps) {
  return (
    <Section title="Revision history">
      <ul className="ruled-list">
        {revisions.map(({ revision_number: number, action, created_at, rationale }) => (
          <li
            key={number}
            className="memory-revision"
            aria-current={String(number) === referenced || undefined}
          >
            <div className="ruled-list__main">
              <strong>
                Revision {number} · {action}
              </strong>
              <p className="note">
                {localTime(created_at)} · {rationale || "No rationale supplied"}
              </p>
            </div>
            {onRestore && number !== current && (
              <Button small disabled={busy} onClick={() => onRestore(number)}>
                Restore as new revision
              </Button>
            )}
          </li>
        ))}
      </ul>
      <p className="note">
        Restoring never erases history. It creates a new revision derived from the selected snapshot.
      </p>
    </Section>
  );
}
