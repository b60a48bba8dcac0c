/** The existing memory that a candidate concerns. Another one is found by its words. */
import { useState } from "react";
import { Link } from "react-router";
import { memoryBodyText } from "#common/memory.ts";
import { Button, SearchField, useLoad } from "#ui/index.ts";
import { memoryTitle } from "../../../lib/memory/labels.ts";
import { useIsReadByTeam } from "../../../lib/memory/readers.ts";
import { getMemory, IN_FORCE, listMemories } from "../api.ts";

/**
 * The limit goes to the search itself, before the chosen memory is filtered out of the answer. If
 * that one is among five hits, four are listed.
 */
const MAX_FOUND = 5;

interface MemoryChoiceProps {
  /** Empty while none is chosen. */
  chosenId: string;
  /** The candidate was found to contradict it. */
  isContradicted: boolean;
  /**
   * The choice is not kept here: the parent stores the id and hands it back as `chosenId`.
   */
  onChoose(id: string): void;
}

export function MemoryChoice({ chosenId, isContradicted, onChoose }: MemoryChoiceProps) {
  const [text, setText] = useState("");
  // Blanks alone must not start a search, and a trailing blank must not change the key and so ask
  // again for the same words.
  const query = text.trim();
  // Disabled while the id is empty, since there is no record to fetch. The id is also the key, so
  // another choice loads another record.
  const chosen = useLoad(() => getMemory(chosenId), { key: chosenId, enabled: chosenId !== "" });
  const found = useLoad(() => listMemories({ ...IN_FORCE, q: query, limit: MAX_FOUND }), {
    key: query,
    enabled: query !== "",
  });
  // Both arguments are undefined until the chosen record has loaded.
  const isReadByTeam = useIsReadByTeam(chosen.data?.scope_id, chosen.data?.scope_type);
  // Undefined as long as there is no answer, which hides the list. An empty array means that the
  // search found nothing, or nothing but the chosen memory, and shows the note instead.
  const others = found.data?.memories.filter(({ id }) => id !== chosenId);
  return (
    <div className="flow memory-choice">
      {chosenId && (
        <div className="memory-choice__chosen">
          <p className="note">
            {isContradicted ? "It contradicts what is remembered" : "Existing memory"}
            {isReadByTeam && " · a team reads it"}
          </p>
          {chosen.data && (
            <p>
              <Link to={`/app/memory/library/${chosenId}`}>
                <bdi>{memoryBodyText(chosen.data.body) || memoryTitle(chosen.data)}</bdi>
              </Link>
            </p>
          )}
          {chosen.error && <p>{chosen.error.message}</p>}
        </div>
      )}
      <SearchField
        label={chosenId ? "Find another memory" : "Find a memory to merge with or to keep"}
        placeholder={chosenId ? "Find another memory by its words" : "Find an existing memory by its words"}
        value={text}
        onType={setText}
      />
      {others && (
        <ul className="ruled-list" aria-label="Found memories">
          {others.length === 0 && <li className="note">No other memory has these words.</li>}
          {others.map((memory) => (
            <li key={memory.id}>
              <div className="ruled-list__main">
                <bdi>{memoryTitle(memory)}</bdi>
              </div>
              <Button
                small
                aria-label={`Choose: ${memoryTitle(memory)}`}
                onClick={() => {
                  onChoose(memory.id);
                  // With the text empty the query is empty too, which turns the search off and
                  // leaves the field ready for another one.
                  setText("");
                }}
              >
                Choose
              </Button>
            </li>
          ))}
        </ul>
      )}
    </div>
  );
}
