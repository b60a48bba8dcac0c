/** Explains the ways in which the chat can answer, and leads to each. */
import { Columns3, MessageSquare, Sparkles, Swords, Users, Workflow } from "lucide-react";
import { useNavigate } from "react-router";
import { CHAT_MODE_NAMES } from "#common/chat/modeNames.ts";
import { Badge, SvgIcon } from "#ui/index.ts";
import { costMultiplier } from "../../lib/chat/modeCosts.ts";
import { useChatAddress } from "../../lib/stores/openChat.ts";
import "./research/research.css";

/**
 * The `id` serves three times: as React's key, for the name in `CHAT_MODE_NAMES` and for the price
 * from `costMultiplier`, so a new card needs an id that both of them know. `as const` keeps ids
 * and targets as literal types, so the compiler can reject a comparison with a target that no card
 * has. Cards may share a target: council, compare and pipeline all lead to "/app/compare".
 */
const MODE_CARDS = [
  {
    id: "auto",
    icon: Sparkles,
    tagline: "Let Corvane pick the best model for each message",
    description:
      "Routing engine selects the optimal vendor and model based on your query type, cost budget, and privacy settings. No configuration needed. One model gives one answer; where several are worth having, the chat offers them.",
    target: "/app/chat",
  },
  {
    id: "single",
    icon: MessageSquare,
    tagline: "One model, full control over which one",
    description:
      "Choose a specific model for every message. Best when you know exactly which vendor and model you want to use.",
    target: "/app/chat",
  },
  {
    id: "council",
    icon: Users,
    tagline: "Multiple models answer, then synthesize a verdict",
    description:
      "Several models respond in parallel. A synthesis pass combines their answers into a single, reasoned conclusion. Good for research and high-stakes decisions.",
    target: "/app/compare",
  },
  {
    id: "compare",
    icon: Columns3,
    tagline: "See how different models answer the same prompt",
    description:
      "Runs your prompt through multiple models side-by-side. Each response is shown independently so you can directly compare quality, style, and accuracy.",
    target: "/app/compare",
  },
  {
    id: "debate",
    icon: Swords,
    tagline: "Models argue for and against — you get the strongest reasoning",
    description:
      "Two or more models take opposing positions and challenge each other across multiple rounds. Surfaces edge cases, counterarguments, and the strongest version of each view.",
    target: "/app/debate",
  },
  {
    id: "pipeline",
    icon: Workflow,
    tagline: "Multi-step: plan → execute → verify → synthesize",
    description:
      "A chain of specialized model roles: Planner, Executor, Verifier, and Synthesizer. Each step checks and refines the previous one. Best for complex, multi-part tasks.",
    target: "/app/compare",
  },
] as const;

/**
 * Renders the cards in the order of `MODE_CARDS`, and the whole card is the button. A click hands
 * over an address and nothing else. The target "/app/chat" is a marker as much as a path: it is
 * swapped for the address of the chat that is open, while other targets are used as they stand.
 */
export default function Modes() {
  const navigate = useNavigate();
  // Read during rendering because a hook may not be called in a click handler, though only the
  // cards for "/app/chat" use it. With thread t1 open, the cards "auto" and "single" lead to
  // "/app/chat?thread=t1"; the plain target would drop the reader out of that thread.
  const chatAddress = useChatAddress();
  return (
    <div className="page research">
      <header className="page-head">
        <h1 className="title">Chat modes</h1>
        <p className="lead">
          Choose how Corvane processes your messages. Auto is the default — it routes intelligently with no
          setup. Multi-model modes cost more but give you broader coverage, stronger reasoning, and richer
          output.
        </p>
      </header>
      <div className="card-grid modes">
        {MODE_CARDS.map(({ id, icon, tagline, description, target }) => (
          <button
            key={id}
            type="button"
            onClick={() => navigate(target === "/app/chat" ? chatAddress : target)}
          >
            <SvgIcon of={icon} />
            <span>{id === "auto" && <Badge>Default</Badge>}</span>
            <span className="cost">{costMultiplier(id)}×</span>
            <h2 className="named">{CHAT_MODE_NAMES[id]}</h2>
            <span>{tagline}</span>
            <span className="note">{description}</span>
            <span className="modes__open">Open →</span>
          </button>
        ))}
      </div>
    </div>
  );
}
