/** The memories that fed a reply, by where they come from. */
import { ChevronDown, ChevronUp } from "lucide-react";
import { useState } from "react";
import { Link } from "react-router";
import type { ContextMeta, ContextSource } from "#common/chat/wire.ts";
import { pluralize } from "#common/text.ts";
import { SvgIcon } from "#ui/index.ts";
import { MemoryCorrectionMenu } from "../../../components/MemoryCorrectionMenu.tsx";
import { projectsStore } from "../../../lib/stores/projects.ts";
import { retrievedCount } from "../message/labels.ts";
import {
  groupSourcesByLabel,
  isSavedMemory,
  memoryLibraryLink,
  memorySummary,
  percent,
  sourceTitle,
} from "./memoryUsed.ts";

/**
 * Shows how many memories went into a reply, and on request which ones. The count comes from
 * `retrievedCount` and decides whether there is anything to open, while the items come from the
 * list of sources, so a count can stand without items and then gets a note. Sources are grouped by
 * a label that depends on the user's projects, and each group's rows are drawn by `MemoryItemRow`.
 * The hooks come before the early return, because React needs them in the same order on each
 * render.
 */
export function MemoryUsedList({ contextMeta }: { contextMeta: ContextMeta | null | undefined }) {
  const [open, setOpen] = useState(false);
  const projects = projectsStore((state) => state.projects);
  const count = retrievedCount(contextMeta);
  if (count === 0) return <p className="note">No memory used</p>;

  const sources = contextMeta?.sources ?? [];
  const groups = groupSourcesByLabel(sources, projects);
  // Gets the number of stale sources beside the groups, so that the closed line can tell of them
  // before anyone opens it.
  const summary = memorySummary(groups, sources.filter(({ stale }) => stale).length);
  // Used for the visible text and for the spoken label, which adds the summary and what a press
  // will do. Trimming there removes the space that an empty summary leaves.
  const used = `${pluralize(count, "memory", "memories")} used`;
  return (
    <div>
      <button
        type="button"
        className="details-toggle"
        aria-expanded={open}
        aria-label={`${`${used} ${summary}`.trim()} — ${open ? "collapse" : "expand"}`}
        onClick={() => setOpen(!open)}
      >
        <span>
          {used} <span className="note">{summary}</span>
        </span>
        <SvgIcon of={open ? ChevronUp : ChevronDown} small />
      </button>
      {open && groups.length === 0 && (
        <p className="note">{pluralize(count, "memory item")} used — no item details available.</p>
      )}
      {open &&
        groups.map(({ label, items }) => (
          <section key={label} aria-label={`From ${label}`}>
            {groups.length > 1 && (
              <h4 className="note details-group">
                {label} · {items.length}
              </h4>
            )}
            <ul className="details-list">
              {Array.from(items.entries(), ([place, item]) => (
                <MemoryItemRow key={place} item={item} />
              ))}
            </ul>
          </section>
        ))}
    </div>
  );
}

/**
 * Draws one source. What can be done with it is decided in steps: a saved memory with an id gets a
 * link, and the correction menu needs `can_mutate` as well. The snippet is left out when it would
 * only repeat the title.
 */
function MemoryItemRow({ item }: { item: ContextSource }) {
  // The project that is open now, which need not be the one that the memory belongs to; the menu
  // gets both, the latter within `scope`.
  const projectScopeId = projectsStore((state) => state.activeProject?.memory_scope_id);
  // Undefined for a source that is not a saved memory, even if it carries an id, so that neither
  // the link nor the menu is offered for it.
  const memoryId = isSavedMemory(item) ? item.canonical_memory_id : undefined;
  return (
    <li>
      <p className="details-line">
        <span>{sourceTitle(item)}</span>
        {typeof item.score === "number" && <span className="note number">{percent(item.score)}</span>}
      </p>
      <p className="note">
        {[item.project_id && `Project ${item.project_id}`, isSavedMemory(item) ? "Saved memory" : item.source]
          .filter(Boolean)
          .join(" · ")}
      </p>
      {item.snippet && item.snippet !== sourceTitle(item) && (
        <p className="details-snippet">{item.snippet}</p>
      )}
      {item.stale && <p className="note reply__warning">Stale: not updated in over six months</p>}
      {memoryId && (
        <div className="details-line">
          <Link to={memoryLibraryLink(memoryId, item)}>Jump to memory</Link>
          {item.can_mutate && (
            <MemoryCorrectionMenu
              memoryId={memoryId}
              // A saved answer has no words of its own, and lists what the memory says now.
              revision={item.snippet ? item.canonical_revision : undefined}
              scope={item}
              projectScopeId={projectScopeId}
            />
          )}
        </div>
      )}
    </li>
  );
}
