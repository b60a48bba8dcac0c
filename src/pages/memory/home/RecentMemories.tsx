/** The newest memories in force, of all scopes or of the active project alone. */
import { useState } from "react";
import { Link } from "react-router";
import { AlertLine, Chip, Skeleton, useLoad } from "#ui/index.ts";
import { EmptyPanel } from "../../../components/EmptyPanel.tsx";
import { MemoryCard } from "../../../components/MemoryCard.tsx";
import { projectsStore } from "../../../lib/stores/projects.ts";
import { IN_FORCE, listMemories } from "../api.ts";
import { Section } from "../parts.tsx";

/**
 * Shows the first few memories in force, either of all scopes or of the active project. The chip
 * changes the query, which is the key of the load, and the parent can force a fresh load through
 * `revision`. A corrected card reports to the parent and not to the list here. The limit cuts only
 * what is shown, not what is requested.
 */
const HOME_RECORD_LIMIT = 6;

/** A change of `revision` loads them again. */
export function RecentMemories({ revision, onCorrected }: { revision: number; onCorrected(): void }) {
  const project = projectsStore((state) => state.activeProject);
  const [projectOnly, setProjectOnly] = useState(false);
  // Without a scope id the chip is hidden and the query covers all scopes, even if projectOnly is
  // still true. The choice is kept, so it takes effect again once a project with a scope is
  // active.
  const scopeId = project?.memory_scope_id;
  // Spreading false or undefined adds no fields, so the two scope fields are either both there or
  // both absent.
  const query = {
    ...IN_FORCE,
    ...(projectOnly && scopeId && { scope_type: "project" as const, scope_id: scopeId }),
  };
  // The query covers changes made on this page, and `revision` those that the query cannot show,
  // such as a memory added elsewhere on the home page.
  const { data, error, reload } = useLoad(() => listMemories(query), { key: query, revision });
  // One link for two places: the section's action and the start of the sentence "See everything to
  // search and filter."
  const everything = <Link to="/app/memory/library">See everything</Link>;

  // The note needs more records than the limit: of 9 loaded, 6 are shown with the note, while
  // exactly 6 are shown without it.
  return (
    <Section
      title="What Corvane remembers"
      text="Each card shows where it came from and how often it has been used. Fix anything that is wrong in one click."
      action={
        <>
          {scopeId && (
            <Chip checked={projectOnly} onClick={() => setProjectOnly(!projectOnly)}>
              Only {project.title}
            </Chip>
          )}
          {everything}
        </>
      }
    >
      {error && (
        <AlertLine onRetry={reload}>
          Corvane could not load your memory right now. {error.message || "Please try again."}
        </AlertLine>
      )}
      {!data && !error && <Skeleton label="Loading what Corvane remembers…" />}
      {data?.memories.length === 0 && (
        <EmptyPanel
          title="Nothing is remembered yet"
          text="Chat, and Corvane remembers useful things. Or bring in your ChatGPT, Claude or Gemini history, or add something below with Remember this."
        >
          <Link className="button" to="/app/import">
            Import your chat history
          </Link>
        </EmptyPanel>
      )}
      <div className="memory-grid">
        {data?.memories.slice(0, HOME_RECORD_LIMIT).map((memory) => (
          <MemoryCard key={memory.id} memory={memory} projectScopeId={scopeId} onCorrected={onCorrected} />
        ))}
      </div>
      {data && data.memories.length > HOME_RECORD_LIMIT && (
        <p className="note">
          Showing {HOME_RECORD_LIMIT} records. {everything} to search and filter.
        </p>
      )}
    </Section>
  );
}
