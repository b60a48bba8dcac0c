/** The made-up user's conversation history. */

import { DAY_MS } from "#common/periods.ts";
import type { Payload } from "../src/lib/bridge/index.ts";
import type { Answers } from "./fakeBridge.ts";

/**
 * Serves a list of past conversations that can be filtered, searched, paged, opened and retracted.
 * The rows are made once, when the module loads, with times counted back from that moment.
 * historyAnswers starts from them and keeps its own current list, which retracting shortens and
 * every later answer reads. Listing and searching run through the same inner function, which
 * filters first and cuts out the page afterwards.
 */
type Found = Awaited<ReturnType<NonNullable<Answers["history.list"]>>>["conversations"];
type Summary = Found[number];

/**
 * Most fields are the same for all rows; two depend on the arguments. Only rows from
 * corvane-desktop with the source local are marked shared, which are h1 and h6, and only h2
 * belongs to a project.
 */
const row = (
  id: string,
  daysAgo: number,
  tool: string,
  source: string,
  title: string,
  excerpt: string,
): Summary =>
  ({
    ...{ id, tool, source, title, excerpt, scope: "personal", tier: "hot", messageCount: 4 },
    timestamp: Date.now() - daysAgo * DAY_MS,
    ...(tool === "corvane-desktop" && source === "local" ? { shared: true } : {}),
    ...(id === "h2" ? { projectId: "3f9c12ab7e41" } : {}),
  }) as Summary;

/**
 * Rows stand from newest to oldest, from 0 to 29 days ago. Nothing sorts them later, so a new row
 * has to be put in its place by age for pages to come out in order.
 */
const HISTORY = [
  row(
    "h1",
    0,
    "corvane-desktop",
    "local",
    "Strengthen or replace the floor",
    "Strengthen it. Replace it only in the two bays that will stand under the new stacks.",
  ),
  row(
    "h2",
    8,
    "corvane-desktop",
    "cloud",
    "Questions for the heritage office",
    "The timber floor is named in the listing, the ceiling below it is not.",
  ),
  row(
    "h3",
    15,
    "cli",
    "capture",
    "Survey tables to CSV",
    "Wrote 214 rows. Three joists of the timber floor have no depth.",
  ),
  row(
    "h4",
    17,
    "editor",
    "capture",
    "beam-check.ts, deflection",
    "The limit for a timber floor is span over 360, not over 250.",
  ),
  row(
    "h5",
    24,
    "corvane-desktop",
    "cloud",
    "Fire protection of open joists",
    "A timber floor of this depth chars about 0.8 mm a minute.",
  ),
  row("h6", 29, "corvane-desktop", "local", "Letter to the neighbours", ""),
];

export function historyAnswers(): Answers {
  // Retracting assigns a new array here and leaves HISTORY whole, so another call of
  // historyAnswers begins with all six rows.
  let all = HISTORY;
  // Taken from HISTORY and not from the current list, so a tool stays among the filter choices
  // after its last conversation is retracted.
  const tools = [...new Set(HISTORY.map(({ tool }) => tool))].sort();
  function answer({ limit = 100, tool, source, from = 0, after }: Payload<"history.list">, query = "") {
    // All conditions must hold, and a filter that was not given lets every row through. Title and
    // excerpt are searched as one text without regard to case: "timber floor" finds h2, h3, h4 and
    // h5.
    const found = all.filter(
      (one) =>
        (!tool || one.tool === tool) &&
        (!source || one.source === source) &&
        one.timestamp >= from &&
        `${one.title} ${one.excerpt}`.toLowerCase().includes(query.toLowerCase()),
    );
    // A page starts behind the row named by after. With a limit of 2 and after at h2, which has
    // index 1, start is 2 and the page holds h3 and h4. If that row is not among the matches,
    // findIndex gives -1, and the first page is returned.
    const start = after ? found.findIndex(({ id }) => id === after.id) + 1 : 0;
    // total counts all matches, not just those on the page, so a caller can tell whether more
    // follow.
    return { conversations: found.slice(start, start + limit), total: found.length, tools };
  }

  return {
    "history.list": (filter) => answer(filter),
    "history.search": ({ query, ...filter }) => answer(filter, query),
    "history.get": ({ id }) => {
      // Looks in the current list, so a retracted conversation can no longer be opened and the
      // call fails.
      const found = all.find((one) => one.id === id);
      if (!found) throw new Error("That conversation is no longer here.");
      return {
        conversation: {
          ...found,
          truncated: false,
          messages:
            id === "h5"
              ? []
              : [
                  {
                    role: "user",
                    content: "Which parts of the reading room are protected, and which may we open?",
                  },
                  {
                    role: "assistant",
                    content:
                      "The listing names four things: the timber floor, the gallery, the two cast-iron columns and the clock. The timber floor is named in the listing, the ceiling below it is not.\n\nSo you may work on the floor from underneath without a permit, as long as the boards stay where they are. Anything that lifts or turns a board needs one.",
                  },
                  { role: "user", content: "What should I ask them first?" },
                  {
                    role: "assistant",
                    content:
                      "Ask whether the ceiling may come down in one piece. If it may, the joists are free in two days and nobody has to touch the boards.",
                  },
                ],
        },
      };
    },
    "history.retract": ({ id }) => {
      all = all.filter((one) => one.id !== id);
      return { retracted: true };
    },
    "history.upload": () => ({}),
    "history.retractAll": ({ tool }) => {
      // Counted before the next line removes the rows; afterwards there would be nothing left to
      // count.
      const retracted = all.filter((one) => !tool || one.tool === tool).length;
      // Without a tool the condition is falsy for every row, so everything goes. With "cli" only
      // h3 goes, and the answer is 1.
      all = all.filter((one) => tool && one.tool !== tool);
      return { retracted };
    },
    "history.importHistory": () => ({
      ...{ canceled: false, vendor: "chatgpt", imported: 1, messageCount: 5, redactions: 0, indexed: 1 },
    }),
    "history.exportHistory": ({ format }) => ({
      ...{ canceled: false, exported: all.length, format, filename: `history.${format}` },
    }),
  };
}
