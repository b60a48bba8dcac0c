/** A project's open issues, through Jira Cloud's REST API. */
import { z } from "zod";
import { readDocument } from "./atlassianDocument.ts";
import { basicAuthorization, createTrackerClient, PAGE_SIZE, siteAddress, type Tracker } from "./tracker.ts";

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

export const jira: Tracker<z.output<typeof settings>> = {
  id: "jira",
  label: "Jira",
  settings,
  async listOpenIssues({ site, token, settings: { project_key, email }, atlassianOrigin = ATLASSIAN_API }) {
    const client = createTrackerClient("Jira", { authorization: basicAuthorization(email, token) });
    let api = site;
    const search = (body: object) => client.request(`${api}/rest/api/3/search/jql`, body);

    const issues = await client.readPages(async (nextPageToken: string | undefined) => {
      const query = {
        jql: `project = "${project_key}" AND statusCategory != Done ORDER BY created ASC`,
        maxResults: PAGE_SIZE,
        fields: ["summary", "description", "labels", "assignee", "duedate"],
        ...(nextPageToken && { nextPageToken }),
      };
      let reply = await search(query);
      if (reply.status === 401 && api === site) {
        // A token with scopes counts only at Atlassian's own address, under the site's id.
        const { cloudId } = await createTrackerClient("Jira", {}).ask(`${site}/_edge/tenant_info`, tenant);
        api = `${atlassianOrigin}/ex/jira/${cloudId}`;
        reply = await search(query);
      }
      const page = await client.read(reply, issuePage);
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
