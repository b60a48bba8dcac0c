/** A board's open items, through monday.com's GraphQL API. Its columns differ by board, so their types tell what they hold. */
import { z } from "zod";
import { createTrackerClient, PAGE_SIZE, type Tracker } from "./tracker.ts";

const API_VERSION = "2026-10";
/**
 * Both queries share this selection, so one schema reads either page. Only status columns can
 * answer is_done; for others it stays absent.
 */
const ITEMS = `{ cursor items { id name url column_values {
  type text column { title } ... on StatusValue { is_done } } } }`;
const FIRST_PAGE = `query ($board: [ID!]) { boards(ids: $board) { items_page(limit: ${PAGE_SIZE}) ${ITEMS} } }`;
/**
 * Names no board, since the cursor continues the list that the first query began.
 */
const NEXT_PAGE = `query ($cursor: String!) { next_items_page(cursor: $cursor, limit: ${PAGE_SIZE}) ${ITEMS} }`;

const column = z.object({
  type: z.string(),
  text: z.string().nullish(),
  column: z.object({ title: z.string() }).nullish(),
  is_done: z.boolean().nullish(),
});
type Column = z.output<typeof column>;
const itemsPage = z.object({
  cursor: z.string().nullish(),
  items: z.array(
    z.object({ id: z.string(), name: z.string(), url: z.string(), column_values: z.array(column) }),
  ),
});
/**
 * Data and errors may each be missing or come together, so both are optional here and query
 * decides what counts.
 */
const answer = z.object({
  data: z
    .object({
      boards: z.array(z.object({ items_page: itemsPage })).nullish(),
      next_items_page: itemsPage.nullish(),
    })
    .nullish(),
  errors: z
    .array(
      z.object({
        message: z.string(),
        extensions: z.object({ retry_in_seconds: z.number().nullish() }).nullish(),
      }),
    )
    .nullish(),
});

const settings = z.object({
  board_id: z
    .string("The board id is missing.")
    .trim()
    .regex(/^\d{1,30}$/, "The board id is the number in the board's address."),
});

/**
 * Keeps the order of the board's columns, not that of `types`, and skips columns without text.
 */
const textsOf = (columns: readonly Column[], ...types: string[]): string[] =>
  columns.flatMap(({ type, text }) => (text && types.includes(type) ? [text] : []));
/**
 * Turns "Ada, Bob," into Ada and Bob: an empty name becomes an empty list, which flatMap drops.
 */
const splitNames = (texts: readonly string[]) =>
  texts.flatMap((text) => text.split(",")).flatMap((name) => name.trim() || []);

/** A board can have several dates: the one that is called so, else the first. A timeline ends with its last day. */
function findDue(columns: readonly Column[]): string | undefined {
  // With a date column "Start" and a timeline "Deadline" of "2031-03-01 - 2031-03-10", the title
  // picks the timeline and the last match gives 2031-03-10.
  const dates = columns.filter(({ type, text }) => text && ["date", "timeline"].includes(type));
  const due = dates.find(({ column }) => /due|deadline/i.test(column?.title ?? "")) ?? dates[0];
  return due?.text?.match(/\d{4}-\d\d-\d\d/g)?.at(-1);
}

export const monday: Tracker<z.output<typeof settings>> = {
  id: "monday",
  label: "monday.com",
  settings,
  async listOpenIssues({ site, token, settings: { board_id } }) {
    // monday.com takes the token as it is, without "Bearer" before it.
    const client = createTrackerClient("monday.com", { authorization: token, "api-version": API_VERSION });

    /** Most refusals come with status 200, perhaps beside a part of the data. */
    async function query(
      text: string,
      variables: object,
    ): Promise<NonNullable<z.output<typeof answer>["data"]>> {
      const { data, errors } = await client.ask(`${site}/v2`, answer, { query: text, variables });
      const [error] = errors ?? [];
      const seconds = error?.extensions?.retry_in_seconds;
      // The client sees a wait only in status and headers, so one named in the body is handled
      // here. The repetition ends: each wait takes at least one second from the client's patience,
      // and wait throws once a pause is longer than what is left.
      if (typeof seconds === "number") {
        await client.wait(seconds);
        return query(text, variables);
      }
      // An error discards data that came beside it, as a partial page would look like a complete
      // import with items lacking.
      if (error || !data)
        throw client.fail(`monday.com refused the request: ${error?.message ?? "no data came."}`);
      return data;
    }

    const items = await client.readPages(async (cursor: string | undefined) => {
      const data = await query(cursor ? NEXT_PAGE : FIRST_PAGE, cursor ? { cursor } : { board: [board_id] });
      // An unknown board comes as an empty list rather than an error, which leaves no page here.
      const page = cursor ? data.next_items_page : data.boards?.[0]?.items_page;
      if (!page) throw client.fail("monday.com knows no such board, or the token may not read it.");
      return { entries: page.items, next: page.cursor ?? undefined };
    });
    // One finished status column is enough to leave an item out, even if others are still open. An
    // item without a status column counts as open.
    return items
      .filter(({ column_values }) => !column_values.some(({ is_done }) => is_done))
      .map(({ id, name, url, column_values: columns }) => ({
        id,
        title: name,
        text: textsOf(columns, "long_text").join("\n\n"),
        url,
        labels: splitNames(textsOf(columns, "tags", "dropdown")),
        people: splitNames(textsOf(columns, "people")),
        due: findDue(columns),
      }));
  },
};
