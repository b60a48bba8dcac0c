/** The things that Corvane knows about the user, searchable by text and type. */
import { Circle, Lightbulb, MapPin, Pin, Target, User } from "lucide-react";
import { useEffect, useState } from "react";
import { Link } from "react-router";
import { Chip, LoadingState, SearchField, SvgIcon, useLoad } from "#ui/index.ts";
import { loadKnowledgeNodes } from "../api.ts";
import { SettingsCard } from "../parts/index.ts";
import { NOT_AVAILABLE } from "../parts/texts.ts";

/**
 * Lists the knowledge nodes that match a text and a type. Two states work together: `typed`
 * follows the field at every keystroke, and `search` is what the nodes are loaded for. A pause in
 * typing copies the text across, while a click on a chip sets text and type in one step. A change
 * of `search` is the key on which useLoad loads again.
 */
const TYPING_PAUSE_MS = 350;
const FILTERS = ["entity", "topic", "fact", "goal"];

/**
 * Looked up for the nodes as well as for the chips, so it may hold types that have no chip. A type
 * without an entry gets the circle.
 */
const ICONS = new Map([
  ["entity", User],
  ["topic", Lightbulb],
  ["fact", Pin],
  ["goal", Target],
  ["place", MapPin],
]);

const TypeIcon = ({ type }: { type: string }) => <SvgIcon of={ICONS.get(type) ?? Circle} small />;

export function KnowledgeGraphBrowser() {
  const [typed, setTyped] = useState("");
  const [search, setSearch] = useState({ text: "", type: "" });
  const {
    data: nodes,
    error,
    loading,
  } = useLoad(() => loadKnowledgeNodes(search.text, search.type), { key: search });

  // Each keystroke clears the timer of the one before, so typing "cat" without a pause of 350 ms
  // asks once, for "cat". The updater reads the current search because a chip may have changed the
  // type while the timer ran.
  useEffect(() => {
    const timer = setTimeout(() => setSearch((current) => ({ ...current, text: typed })), TYPING_PAUSE_MS);
    return () => clearTimeout(timer);
  }, [typed]);

  // A chip passes `typed` rather than search.text, so text still waiting for its timer counts at
  // once. The empty type stands for no filter and shows as "All" without an icon. A count appears
  // from two mentions on: 3 gives "×3", 1 gives nothing.
  return (
    <SettingsCard
      title="Knowledge graph"
      hint="Entities, facts, topics, and goals Corvane has learned about you."
    >
      <SearchField label="Search nodes" placeholder="Search nodes..." value={typed} onType={setTyped} />
      <div className="row">
        {["", ...FILTERS].map((type) => (
          <Chip key={type} checked={type === search.type} onClick={() => setSearch({ text: typed, type })}>
            {type && <TypeIcon type={type} />} {type || "All"}
          </Chip>
        ))}
      </div>
      {loading && <LoadingState label="Loading..." />}
      {error && <p className="note">{NOT_AVAILABLE}</p>}
      {nodes?.length === 0 && (
        <div>
          <p>No knowledge graph nodes yet.</p>
          <p className="note">Nodes appear as you chat and add memories.</p>
        </div>
      )}
      {nodes && nodes.length > 0 && (
        <ul className="row" aria-label="Nodes">
          {nodes.map(({ id, label, nodeType, mentionCount, memory_id }) => (
            <li key={id} className="badge knowledge-node" title={nodeType}>
              <TypeIcon type={nodeType} />{" "}
              {memory_id ? <Link to={`/app/memory/library/${memory_id}`}>{label}</Link> : label}{" "}
              {mentionCount > 1 && `×${mentionCount}`}
            </li>
          ))}
        </ul>
      )}
    </SettingsCard>
  );
}
