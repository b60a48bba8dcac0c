/** A project's open work packages, through OpenProject's REST API. */
import { z } from "zod";
import {
  basicAuthorization,
  createTrackerClient,
  PAGE_SIZE,
  pathSegment,
  siteAddress,
  type Tracker,
} from "./tracker.ts";

/**
 * The title in a link is enough for names of people, types and labels, so no further request is
 * made for them.
 */
const link = z.object({ title: z.string().nullish() }).nullish();
const workPackage = z.object({
  id: z.number(),
  subject: z.string(),
  description: z.object({ raw: z.string().nullish() }).nullish(),
  dueDate: z.string().nullish(),
  /** A milestone has this one in place of the other. */
  date: z.string().nullish(),
  _links: z.object({
    assignee: link,
    type: link,
    category: link,
    labels: z.array(link).nullish(),
  }),
});
const collection = z.object({
  total: z.number(),
  pageSize: z.number(),
  offset: z.number(),
  _embedded: z.object({ elements: z.array(workPackage) }),
});

const settings = z.object({ base_url: siteAddress, project_id: pathSegment("The project id") });

export const openProject: Tracker<z.output<typeof settings>> = {
  id: "openproject",
  label: "OpenProject",
  settings,
  async listOpenIssues({ site, token, settings: { project_id } }) {
    // OpenProject expects the literal user name "apikey", with the token as the password.
    const client = createTrackerClient("OpenProject", { authorization: basicAuthorization("apikey", token) });
    // The offset counts pages from 1, not entries.
    const packages = await client.readPages(async (offset: number = 1) => {
      // The operator "o" stands for open statuses and takes no values. Sorting by id puts packages
      // created during the import at the end, where they don't shift the pages already read.
      const query = new URLSearchParams({
        filters: JSON.stringify([{ status: { operator: "o", values: [] } }]),
        sortBy: JSON.stringify([["id", "asc"]]),
        pageSize: String(PAGE_SIZE),
        offset: String(offset),
      });
      const page = await client.ask(
        `${site}/api/v3/projects/${project_id}/work_packages?${query}`,
        collection,
      );
      // The server may give smaller pages than it was asked for.
      const hasMore = page.offset * page.pageSize < page.total;
      // The reply's own page size counts: if a server gives 20 of 45 at a time, 20 and 40 are
      // below the total and 60 is not, so it ends after page 3. Reckoning with PAGE_SIZE would
      // stop after the first.
      return { entries: page._embedded.elements, next: hasMore ? page.offset + 1 : undefined };
    });
    // A link without a title adds no label, and a package without an assignee gets an empty list
    // of people.
    return packages.map(({ id, subject, description, dueDate, date, _links: links }) => ({
      id: String(id),
      title: subject,
      text: description?.raw,
      url: `${site}/work_packages/${id}`,
      labels: [links.type, links.category, ...(links.labels ?? [])].flatMap((label) => label?.title ?? []),
      people: links.assignee?.title ? [links.assignee.title] : [],
      due: dueDate ?? date,
    }));
  },
};
