/** A project's open issues, through Jira Cloud's REST API. */
import { z } from "zod";
import { readDocument } from "./atlassianDocument.ts";
import {
  basicAuthorization,
  createTrackerClient,
  PAGE_SIZE,
  siteAddress,
  type Tracker,
  type TrackerClient,
} from "./tracker.ts";

const ATLASSIAN_API = "https://api.atlassian.com";

const issuePage = z.object({
  issues: z.array(
    z.object({
      id: z.string(),
      key: z.string(),
      fields: z.object({
        summary: z.string().nullish(),
        description: z.unknown(),
        labels: z.array(z.string()).nullish(),
        assignee: z.object({ displayName: z.string() }).nullish(),
        duedate: z.string().nullish(),
      }),
    }),
  ),
  isLast: z.boolean().optional(),
  nextPageToken: z.string().nullish(),
});
const tenant = z.object({ cloudId: z.string().regex(/^[\w-]+$/) });

const settings = z.object({
  base_url: siteAddress,
  // It stands inside the quotes of a query.
  project_key: z
    .string("The project key is missing.")
    .trim()
    .regex(/^[A-Za-z]\w{0,99}$/, "The project key may hold letters, digits and _ only."),
  email: z.string("The account's email is missing.").trim().min(1),
});

/**
 * Where the token counts. A search answers strangers too, with nothing in it, so this asks first who is asking: a token
 * that has ended would otherwise find no issues.
 */
async function findApi(client: TrackerClient, site: string, atlassianOrigin: string): Promise<string> {
  const askWho = (api: string) => client.request(`${api}/rest/api/3/myself`);
  const reply = await askWho(site);
  if (reply.status !== 401) {
    await client.read(reply, z.unknown());
    return site;
  }
  // A token with scopes counts only at Atlassian's own address, under the site's id.
  const { cloudId } = await createTrackerClient("Jira", {}).ask(`${site}/_edge/tenant_info`, tenant);
  const api = `${atlassianOrigin}/ex/jira/${cloudId}`;
  const scoped = await askWho(api);
  // It may lack the right to say whose it is, and read issues all the same.
  if (scoped.status !== 403) await client.read(scoped, z.unknown());
  return api;
}

export const jira: Tracker<z.output<typeof settings>> = {
  id: "jira",
  label: "Jira",
  settings,
  async listOpenIssues({ site, token, settings: { project_key, email }, atlassianOrigin = ATLASSIAN_API }) {
    const client = createTrackerClient("Jira", { authorization: basicAuthorization(email, token) });
    const api = await findApi(client, site, atlassianOrigin);

    const issues = await client.readPages(async (nextPageToken: string | undefined) => {
      const query = {
        jql: `project = "${project_key}" AND statusCategory != Done ORDER BY created ASC`,
        maxResults: PAGE_SIZE,
        fields: ["summary", "description", "labels", "assignee", "duedate"],
        ...(nextPageToken && { nextPageToken }),
      };
      const page = await client.ask(`${api}/rest/api/3/search/jql`, issuePage, query);
      return { entries: page.issues, next: page.isLast ? undefined : (page.nextPageToken ?? undefined) };
    });
    return issues.map(({ id, key, fields }) => ({
      id,
      title: fields.summary || key,
      text: readDocument(fields.description),
      url: `${site}/browse/${encodeURIComponent(key)}`,
      labels: fields.labels ?? [],
      people: fields.assignee ? [fields.assignee.displayName] : [],
      due: fields.duedate,
    }));
  },
};
