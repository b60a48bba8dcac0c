/** A project's open work items, through Plane's REST API. */
import { z } from "zod";
import { htmlToText } from "#common/imports/htmlToText.ts";
import {
  createTrackerClient,
  PAGE_SIZE,
  pathSegment,
  siteAddress,
  type Tracker,
  type TrackerIssue,
} from "./tracker.ts";

/**
 * Groups of states, not their names, which a project can choose for itself.
 */
const CLOSED = ["completed", "cancelled"];

/** Some versions give the records themselves, others only their ids. */
const named = z.object({
  id: z.string(),
  name: z.string().nullish(),
  display_name: z.string().nullish(),
  group: z.string().nullish(),
});
const reference = z.union([z.string(), named]);
type Reference = z.output<typeof reference>;

const workItem = z.object({
  id: z.string(),
  name: z.string(),
  description_html: z.string().nullish(),
  sequence_id: z.number(),
  state: reference.nullish(),
  labels: z.array(reference).nullish(),
  assignees: z.array(reference).nullish(),
  target_date: z.string().nullish(),
});
const project = z.object({ id: z.string(), identifier: z.string() });

const settings = z.object({
  base_url: siteAddress,
  workspace: pathSegment("The workspace"),
  project_id: pathSegment("The project id"),
});

export const plane: Tracker<z.output<typeof settings>> = {
  id: "plane",
  label: "Plane",
  settings,
  async listOpenIssues({ site, token, settings: { workspace, project_id } }): Promise<TrackerIssue[]> {
    const client = createTrackerClient("Plane", { "x-api-key": token });
    const projects = `${site}/api/v1/workspaces/${workspace}/projects`;

    // Reads a list to its end, whether it comes in pages or bare. Entries need an id because
    // repeated ones are recognised by it.
    async function readAll<Entry extends { id: string }>(
      url: string,
      entry: z.ZodType<Entry>,
    ): Promise<Entry[]> {
      const page = z.object({
        results: z.array(entry),
        next_cursor: z.string().nullish(),
        next_page_results: z.boolean().nullish(),
      });
      // Lists without pages come bare.
      const answer = z.union([
        page,
        z.array(entry).transform((results): z.output<typeof page> => ({ results })),
      ]);
      // Kept across the pages of one list. If a page comes again, nothing in it is new, and
      // readPages stops at the empty result.
      const seen = new Set<string>();
      return client.readPages(async (cursor: string | undefined) => {
        const query = `per_page=${PAGE_SIZE}${cursor ? `&cursor=${encodeURIComponent(cursor)}` : ""}`;
        const found = await client.ask(`${url}${url.includes("?") ? "&" : "?"}${query}`, answer);
        // A server that ignores the cursor gives its first page for ever.
        const entries = found.results.filter(({ id }) => !seen.has(id));
        for (const { id } of entries) seen.add(id);
        // A cursor alone doesn't prove that more follows, so the flag decides. A bare list has
        // neither and ends after one request.
        return { entries, next: found.next_page_results ? (found.next_cursor ?? undefined) : undefined };
      });
    }

    // The setting may hold the project's id or its short identifier, compared exactly. From here
    // on the found id serves for requests and the identifier for the addresses of items.
    const found = (await readAll(`${projects}/`, project)).find(
      ({ id, identifier }) => id === project_id || identifier === project_id,
    );
    if (!found) throw client.fail("Plane knows no such project, or the token may not read it.");
    const own = `${projects}/${encodeURIComponent(found.id)}`;
    const query = "expand=state,labels,assignees&order_by=created_at";
    // Asks for a single entry to learn which address this server knows: a 404 means the older
    // "issues". Any other refusal passes here, since request doesn't judge the status, and is
    // reported by the reading below.
    const isNew = (await client.request(`${own}/work-items/?per_page=1`)).status !== 404;
    const items = await readAll(`${own}/${isNew ? "work-items" : "issues"}/?${query}`, workItem);

    /** The list is read only where an id alone has come. */
    async function resolverFor(list: string, references: readonly (Reference | null | undefined)[]) {
      // A single bare id among the references causes the whole list to be read, once. If records
      // came throughout, no request is made.
      const records = references.some((entry) => typeof entry === "string")
        ? new Map((await readAll(`${own}/${list}/`, named)).map((record) => [record.id, record]))
        : undefined;
      // An id that the list lacks gives undefined. The label or person is then left out, while an
      // item with such a state is kept as open.
      return (entry: Reference) => (typeof entry === "string" ? records?.get(entry) : entry);
    }
    const stateOf = await resolverFor(
      "states",
      items.map(({ state }) => state),
    );
    const labelOf = await resolverFor(
      "labels",
      items.flatMap(({ labels }) => labels ?? []),
    );
    const memberOf = await resolverFor(
      "members",
      items.flatMap(({ assignees }) => assignees ?? []),
    );

    // The hosted service has its pages at another address than its API, so links go back to the
    // former. Other sites serve both from one address and stay as they are.
    const pages = site.replace(/^https:\/\/api\.plane\.so$/, "https://app.plane.so");
    // An item without a state, or without a known group, yields an empty text that is not among
    // the closed groups, so it is imported.
    return items
      .filter(({ state }) => !CLOSED.includes((state && stateOf(state)?.group) ?? ""))
      .map(({ id, name, description_html, sequence_id, labels, assignees, target_date }) => ({
        id,
        title: name,
        text: htmlToText(description_html ?? ""),
        url: `${pages}/${workspace}/browse/${encodeURIComponent(`${found.identifier}-${sequence_id}`)}/`,
        labels: labels?.flatMap((label) => labelOf(label)?.name ?? []) ?? [],
        people: assignees?.flatMap((person) => memberOf(person)?.display_name ?? []) ?? [],
        due: target_date,
      }));
  },
};
