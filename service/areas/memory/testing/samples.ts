/**
 * Memories of each scope, what a month's chats have taught, candidates under review, and two entries from another
 * assistant.
 */
import type { MemoryKind, NamedThing } from "#common/memory.ts";
import { createAssertions } from "../../../services/memories/assertions.ts";
import { createRecords } from "../../../services/records.ts";
import type { AddSamples } from "../../../testing/areaFixtures.ts";
import { remember } from "./memories.ts";

const person = (name: string): NamedThing => ({ name, type: "person" });
const place = (name: string): NamedThing => ({ name, type: "place" });

/** How many days ago it was said, what was remembered, the user's words, and what it names. */
const LEARNED: [
  days: number,
  text: string,
  quote: string,
  kind: MemoryKind,
  names: NamedThing[],
  topic: string,
][] = [
  [29, "We moved to Oslo in May", "We moved to Oslo in May, so", "fact", [place("Oslo")], "home"],
  [
    26,
    "I sketch by hand before I open any software",
    "I sketch by hand before I open any software",
    "preference",
    [],
    "work",
  ],
  [
    22,
    "My daughter Ida plays the cello",
    "My daughter Ida plays the cello",
    "fact",
    [person("Ida")],
    "family",
  ],
  [
    17,
    "I want to read twelve novels this year",
    "I want to read twelve novels this year",
    "goal",
    [],
    "hobby",
  ],
  [12, "Jonas is my business partner", "Jonas is my business partner and", "fact", [person("Jonas")], "work"],
  [6, "We take the train wherever we can", "We take the train wherever we can", "preference", [], "travel"],
  [
    4,
    "Ida's concert is in Bergen every spring",
    "Ida's concert is in Bergen every spring",
    "fact",
    [person("Ida"), place("Bergen")],
    "family",
  ],
  [
    2,
    "The reading room stays open during the works",
    "we agreed that the reading room stays open during the works",
    "decision",
    [],
    "work",
  ],
  [
    1,
    "I want to cycle from Oslo to Bergen next summer",
    "I want to cycle from Oslo to Bergen next summer",
    "goal",
    [place("Oslo"), place("Bergen")],
    "travel",
  ],
];

/**
 * Memories go in by two ways. `remember` posts them to the assert route as the account's own
 * statements, while `assertions.remember` takes what a conversation taught, together with a
 * finding that holds the quote and its confidence.
 */
export default (async ({ cloud, ada, teamId, projectId, daysAgo }) => {
  // The id is kept because two later samples name this memory as their target: the correction that
  // moves the office to Oslo, and the candidate that moves it back to Bergen.
  const office = await daysAgo(70, () => remember(ada, "Our office is in Bergen."));
  await daysAgo(40, () => remember(ada, "I prefer short answers with examples."));
  await daysAgo(20, () => remember(ada, "Architect", { profile_field: "occupation" }));
  // `assertMemory` spreads these fields last, so the team takes the place of the individual scope
  // that it sets by default.
  await daysAgo(9, () =>
    remember(ada, "Drawings use millimetres, never centimetres.", { scope_type: "team", scope_id: teamId }),
  );
  const floor =
    "The timber floor is listed.\nBoards may be lifted only with a permit from the heritage office.";
  await daysAgo(3, () => remember(ada, floor, { scope_type: "project", scope_id: projectId }));
  // Has to come after the Bergen memory, whose id it needs. It runs outside `daysAgo`, as do the
  // two calls below it.
  await remember(ada, "Our office is in Oslo, near the harbour.", {
    intent: "correction",
    target_memory_id: office,
  });
  await remember(ada, "I am allergic to peanuts.");
  await ada.put("/v1/tesk/memory/preferences/politics", { policy: "never" });

  const assertions = cloud.use(createAssertions);
  // Each round is awaited before the next, so the memories go in from the oldest, 29 days back, to
  // the newest, 1 day back. The index makes a source of its own for each: the move to Oslo comes
  // from `sample-chat-0`.
  for (const [at, [days, content, quote, kind, names, topic]] of LEARNED.entries())
    await daysAgo(days, async () => {
      const sourceId = `sample-chat-${at}`;
      const finding = { quote, kind, names, topics: [topic], confidence: 0.92 };
      const told = { origin: "conversation", content, sourceId, tool: "dw-web", finding } as const;
      assertions.remember(ada.id, told);
    });
  // A saved conversation has taught one thing, and another one waits there.
  const trip = { origin: "conversation", sourceId: "sample-2", tool: "dw-web" } as const;
  const found = { kind: "fact", names: [], topics: [], confidence: 0.9 } as const;
  const quote = "Jonas comes along to Oslo";
  // The statement serves as both content and quote. This one and the walnuts below share the
  // source `sample-2`, so they belong to one conversation.
  assertions.remember(ada.id, { ...trip, content: quote, finding: { ...found, quote } });
  const walnuts = "Ida is allergic to walnuts";
  assertions.remember(ada.id, { ...trip, content: walnuts, finding: { ...found, quote: walnuts } });
  // Names the office memory as its target and carries a doubt, which the other findings here do
  // not have. Its content is also shorter than the quote it was drawn from.
  assertions.remember(ada.id, {
    ...{ origin: "conversation", content: "Our office is in Bergen again", targetId: office, tool: "dw-web" },
    finding: {
      ...{ quote: "now that our office is in Bergen again", kind: "fact", names: [], topics: [] },
      ...{ confidence: 0.9, doubt: "contradicts_a_memory" },
    },
  });

  // Read from the cloud's clock and not the machine's, so that the import fits the time in which
  // the other samples live. Both entries share it.
  const imported_at = new Date(cloud.clock.now).toISOString();
  for (const [at, content] of [
    "Works on the renovation of a library.",
    "Likes tables more than long paragraphs.",
  ].entries()) {
    const entry = { id: `sample-${at}`, vendor_name: "openai", content, imported_at, excluded: false };
    // Written straight to the records, under the kind that the vendor memory routes list. The key
    // must equal the entry's own id, since those routes look an entry up by the id in the path.
    // Here the keys are `sample-0` and `sample-1`, where the notes route would derive a hash.
    cloud.use(createRecords).put(ada.id, "vendor-memory", entry, entry.id);
  }
}) satisfies AddSamples;
