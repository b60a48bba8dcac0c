/** What a conversation shows before its first message. */
import { Link, useNavigate } from "react-router";
import { Chip } from "#ui/index.ts";
import { usePageState } from "../state/context.ts";

/**
 * Draws the opening screen of a conversation: a greeting, then blocks chosen by whether a model
 * can answer and whether the starter cards are wanted. It keeps no state of its own. The parent
 * passes in which first steps are done, and clicks go back to it through callbacks, except for
 * cards and links that carry a route. The list of first steps and the type derived from it also
 * serve the checklist, so a change to an entry shows in both places.
 */
const CHAT_HOME_SUGGESTIONS = [
  "Plan a 3-day trip to Lisbon",
  "Make this email sound friendlier",
  "Explain my electricity bill",
];

/** The first steps of a new account, as the starter cards and the checklist name them. */
export const GETTING_STARTED_ITEMS = [
  {
    id: "conversation",
    label: "Ask a question",
    description: "Type a first question and Corvane chooses a model for it.",
    path: null,
  },
  {
    id: "history",
    label: "Bring in history from another assistant",
    description: "Import past conversations from ChatGPT, Claude or Gemini so memory starts with context.",
    path: "/app/import",
  },
  {
    id: "key",
    label: "Add a model key",
    description: "Use your own vendor account for more models and higher limits.",
    path: "/app/settings/plan?section=providers",
  },
] as const;

/**
 * The keys come from the ids above, which "as const" keeps literal: "conversation", "history" and
 * "key". A new entry makes the compiler ask for its flag wherever such a record is built; with
 * plain string ids any key would pass.
 */
export type FirstSteps = Record<(typeof GETTING_STARTED_ITEMS)[number]["id"], boolean>;

function FirstRunStarter({
  done,
  onAsk,
  lacksModel,
}: {
  done: FirstSteps;
  /**
   * Called for a card whose path is null, which is "Ask a question"; the other cards navigate
   * instead.
   */
  onAsk(): void;
  lacksModel: boolean;
}) {
  const navigate = useNavigate();
  // Without a model only the history import can be offered. With nothing done, that leaves one
  // card instead of three; once history is done too, it leaves none.
  const open = GETTING_STARTED_ITEMS.filter(({ id }) => !done[id] && (!lacksModel || id === "history"));
  return (
    <div className="new-chat__starters">
      {open.map(({ id, label, description, path }) => (
        <button key={id} type="button" onClick={() => (path ? void navigate(path) : onAsk())}>
          <strong className="heading">{label}</strong> <small>{description}</small>
        </button>
      ))}
    </div>
  );
}

/** While nothing can answer, the page asks for that first, and promises nothing else. */
function FirstModel() {
  // Undefined until the catalog is there, so the paragraph about local models stays hidden until
  // then.
  const offersLocalModels = usePageState(({ catalog }) => catalog?.offers_local_models);
  return (
    <div className="new-chat__first">
      <p>Add an API key to send your first message — takes 30 seconds.</p>
      <Link className="button button--primary" to="/app/vendors">
        Add key →
      </Link>
      {offersLocalModels && (
        <p className="note">
          Or start{" "}
          <a href="https://ollama.com" target="_blank" rel="noopener noreferrer">
            Ollama
          </a>{" "}
          with a model on the computer that runs Corvane, and reload this page. It needs no key and costs
          nothing.
        </p>
      )}
    </div>
  );
}

export function ChatEmptyState({
  lacksModel,
  starter,
  done,
  onSuggest,
  onAsk,
}: {
  lacksModel: boolean;
  starter: boolean;
  done: FirstSteps;
  onSuggest(text: string): void;
  onAsk(): void;
}) {
  // The two flags are independent. With both set, the request for a key stands above the history
  // card; the suggestions need a model and give way to that request.
  return (
    <div className="turn new-chat">
      <h2 className="moment">What are we working on today?</h2>
      <p className="lead">Every major model in one place, with a memory that follows you.</p>
      {lacksModel && <FirstModel />}
      {starter && <FirstRunStarter done={done} onAsk={onAsk} lacksModel={lacksModel} />}
      {!lacksModel && (
        <div className="new-chat__ideas">
          {CHAT_HOME_SUGGESTIONS.map((text) => (
            <Chip key={text} onClick={() => onSuggest(text)}>
              {text}
            </Chip>
          ))}
        </div>
      )}
    </div>
  );
}
