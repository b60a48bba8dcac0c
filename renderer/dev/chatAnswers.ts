/** The made-up user's models and shared settings. */
import type { Answers } from "./fakeBridge.ts";

/**
 * Answers the chat, model and command channels from a few values held in memory. chatAnswers
 * returns one function per channel name; the fake bridge looks the function up for a call, checks
 * the payload before it and the result after it. The model functions share one catalogue, and
 * commands.state and commands.execute share one settings record, so a change made by one call
 * shows in the next answer. chat.send and the primaryStage functions keep nothing between calls.
 */
type Catalogue = Awaited<ReturnType<NonNullable<Answers["models.list"]>>>;
type Model = Catalogue["models"][number];

/**
 * Fields in more win because they are spread last. They replace and do not merge: Claude Sonnet's
 * five capabilities take the place of the three given here, and an empty list leaves Reading Room
 * 7B with none.
 */
const model = (
  vendor: string,
  modelId: string,
  displayName: string,
  tier: Model["tier"],
  more: Partial<Model> = {},
): Model => ({
  ...{ vendor, modelId, displayName, tier, free: false, deprecated: false, contextWindow: 128_000 },
  capabilities: ["streaming", "vision", "function_calling"],
  pricing: { inputPerMillion: 2, outputPerMillion: 6 },
  ...more,
});

const MODELS = [
  model("mistral", "mistral-large", "Mistral Large", "top"),
  model("mistral", "mistral-small", "Mistral Small", "fast", {
    pricing: { inputPerMillion: 0.1, outputPerMillion: 0.3 },
  }),
  model("anthropic", "claude-sonnet", "Claude Sonnet", "top", {
    contextWindow: 1_000_000,
    capabilities: ["thinking", "vision", "tool_use", "pdf_input", "web_search"],
    pricing: { inputPerMillion: 3, outputPerMillion: 15 },
  }),
  model("google", "gemini-pro", "Gemini Pro", "mid", { contextWindow: 1_048_576, needsKey: true }),
  model("local", "reading-room-7b", "Reading Room 7B", "fast", { free: true, capabilities: [] }),
];

/**
 * The text is Markdown with a table, headings, a list and a code block. The backticks of the code
 * block are escaped, since a bare one would end the template string. The opening sentences also
 * stand as excerpts in the history and in the project memories, so a change here has to be
 * repeated there by hand.
 */
const ANSWER = `Strengthen it. Replace it only in the two bays that will stand under the new stacks.

The survey you saved in March gives joists of 75 × 250 mm at 400 mm centres, spanning 4.9 m. That is enough for a room where people sit and read. It is less than half of what shelving needs.

| Area | Must carry | Carries today |
| --- | ---: | ---: |
| Reading tables | 3.0 kN/m² | 3.4 kN/m² |
| Open stacks, bays 5 and 6 | 7.5 kN/m² | 3.4 kN/m² |

### Where the three models disagreed

Two of them would screw plywood over the old boards. The third points out that this lifts the floor by 18 mm, and your door drawings leave 12. It is right about the doors, so the stiffening has to come from below.

### Before you decide

- Have the joist ends in the north wall opened up. The damp report of 2019 found 22 % moisture there.
- Ask the heritage office whether the ceiling below may come down in one piece.

\`\`\`sh
npx beam-check survey.csv --limit 360
\`\`\``;

export function chatAnswers(): Answers {
  // Vendor and id must both match an entry of MODELS for the display name to be found. Otherwise
  // the id itself becomes the label, so an unknown model still has something to show.
  const labelled = ({ vendor, modelId }: { vendor: string; modelId: string }) => ({
    vendor,
    modelId,
    label: MODELS.find((one) => one.vendor === vendor && one.modelId === modelId)?.displayName ?? modelId,
  });
  // The functions below put a new object here and leave the old one as it was, so MODELS is not
  // altered and each call of chatAnswers starts from the same catalogue.
  let catalogue: Catalogue = {
    models: MODELS,
    favorites: [labelled({ vendor: "anthropic", modelId: "claude-sonnet" })],
    fallbacks: [labelled({ vendor: "mistral", modelId: "mistral-small" })],
    selected: { vendor: "mistral", modelId: "mistral-large" },
    automatic: { vendor: "anthropic", modelId: "claude-sonnet" },
    source: "cloud",
    stale: false,
  };
  // The revision rises by one with each change that commands.execute accepts, which lets a caller
  // prove that it has seen the latest state.
  let shared = { vendor: "mistral", strategy: "council", revision: 3 };

  return {
    "chat.send": () => ({
      content: ANSWER,
      model: "Mistral Large",
      vendor: "Mistral",
      mode: "council",
      usage: { inputTokens: 8200, outputTokens: 1212, costUsd: 0.0684, latencyMs: 14_200 },
      context: {
        enabled: true,
        count: 4,
        tokens: 1180,
        sources: [
          { id: "s1", title: "Floor survey, reading room" },
          { id: "s2", title: "Damp report 2019" },
        ],
      },
      trace: [
        { label: "Retrieve context", detail: "4 of 212 memories, 1,180 tokens", status: "complete" },
        { label: "Hide personal details", detail: "2 names, 1 telephone number", status: "complete" },
        { label: "Combine the answers", detail: "Mistral Large, 7.3 s", status: "complete" },
      ],
      verification: { level: "basic", verdict: "high", score: 91, autoUpgraded: false, flags: [] },
    }),
    "models.list": () => catalogue,
    "models.select": (selected) => {
      catalogue = { ...catalogue, selected };
      return { selected, synced: true };
    },
    "models.selectAutomatic": () => {
      // Taking the key out, rather than setting it to undefined, leaves a catalogue with no
      // selected model at all. The automatic model is a separate field and stays.
      const { selected: _, ...others } = catalogue;
      catalogue = others;
      return { synced: true };
    },
    "models.setFavorite": ({ favorite, ...chosen }) => {
      // The model is taken out first and put back only when favorite is true. Marking a favourite
      // twice therefore keeps one entry, which moves to the end of the list.
      const others = catalogue.favorites.filter((one) => one.modelId !== chosen.modelId);
      const favorites = favorite ? [...others, labelled(chosen)] : others;
      catalogue = { ...catalogue, favorites };
      return { favorites, synced: true };
    },
    "models.setFallbacks": ({ models }) => {
      // The list sent replaces the earlier one whole and in its own order; an empty list clears
      // the fallbacks.
      const fallbacks = models.map(labelled);
      catalogue = { ...catalogue, fallbacks };
      return { fallbacks, synced: true };
    },
    "commands.state": () => ({ state: shared, events: [] }),
    "commands.resolve": ({ prompt }) =>
      /council|debate|compare|single/.test(prompt)
        ? {
            status: "confirmation_required",
            message:
              'Command preview: settings.update {"strategy":"debate"}\nConfirmation is required. This preview was not executed.',
            commandId: "settings.update",
            args: { strategy: "debate" },
          }
        : { status: "text", message: "No supported command was found." },
    "commands.execute": ({ args, expectedRevision = shared.revision }) => {
      // A caller that leaves out expectedRevision gets the current one and cannot conflict. With
      // the state at 3, a first change sent with 3 is accepted and makes it 4; a second one still
      // sent with 3 ends here, changes nothing and gets the current state back.
      if (expectedRevision !== shared.revision)
        return { status: "conflict", changed: false, replayed: false, state: shared };
      // revision comes after args so that a revision among the arguments cannot override the
      // count.
      shared = { ...shared, ...args, revision: shared.revision + 1 };
      return { status: "completed", changed: true, replayed: false, state: shared };
    },
    "primaryStage.shapePrompt": ({ question }) => ({
      prompt: `Answer from these notes.\n\nFloor survey, reading room: joists of 75 × 250 mm.\n\n${question.replace(/\S+@\S+/g, "[REDACTED:email]")}`,
      question: question.replace(/\S+@\S+/g, "[REDACTED:email]"),
      sourceCount: 2,
      redactions: 1,
      findings: [{ id: "email", label: "Email", count: 1 }],
      sources: [{ id: "s1", title: "Floor survey, reading room" }],
    }),
    "primaryStage.dispatch": ({ question }) => ({
      content: `From your own notes on “${question}”: open the joist ends in the north wall first.`,
      vendor: "mistral",
      model: "mistral-large",
      usage: { inputTokens: 640, outputTokens: 52, costUsd: 0.0016, latencyMs: 1_900 },
      sourceCount: 2,
      redactions: 1,
      sources: [{ id: "s1", title: "Floor survey, reading room" }],
    }),
  };
}
