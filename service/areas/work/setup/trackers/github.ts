/** A repository's open issues, through GitHub's REST API. */
import { z } from "zod";
import { createTrackerClient, PAGE_SIZE, pathSegment, type Tracker } from "./tracker.ts";

/**
 * Labels may come as bare names or as objects. Both leave the schema as names, so the mapping
 * below needs no case for them.
 */
const issuePage = z.array(
  z.object({
    id: z.number(),
    title: z.string(),
    body: z.string().nullish(),
    html_url: z.string(),
    pull_request: z.unknown().optional(),
    labels: z
      .array(z.union([z.string(), z.object({ name: z.string() }).transform(({ name }) => name)]))
      .default([]),
    assignees: z.array(z.object({ login: z.string() })).nullish(),
    milestone: z.object({ title: z.string(), due_on: z.string().nullish() }).nullish(),
  }),
);

/**
 * Both values go into the address unescaped, which works because pathSegment admits no slash,
 * question mark or other separator.
 */
const settings = z.object({ owner: pathSegment("The owner"), repo: pathSegment("The repository") });

export const github: Tracker<z.output<typeof settings>> = {
  id: "github",
  label: "GitHub",
  defaultSite: "https://api.github.com",
  settings,
  async listOpenIssues({ site, token, settings: { owner, repo } }) {
    const client = createTrackerClient("GitHub", {
      accept: "application/vnd.github+json",
      authorization: `Bearer ${token}`,
    });
    // The first call gets undefined, which the default turns into page 1. A reply without a link
    // header counts as the last page.
    const issues = await client.readPages(async (page: number = 1) => {
      const reply = await client.request(
        `${site}/repos/${owner}/${repo}/issues?state=open&direction=asc&per_page=${PAGE_SIZE}&page=${page}`,
      );
      // Pages are counted here: an address from a reply never gets the token.
      const hasMore = reply.headers.get("link")?.includes('rel="next"');
      return { entries: await client.read(reply, issuePage), next: hasMore ? page + 1 : undefined };
    });
    // GitHub lists pull requests among the issues. They are removed only after the last page:
    // readPages stops at a page without entries, so filtering inside it could end the import at a
    // page of nothing but pull requests.
    return issues
      .filter(({ pull_request }) => !pull_request)
      .map(({ id, title, body, html_url, labels, assignees, milestone }) => ({
        id: String(id),
        title,
        text: body,
        url: html_url,
        labels,
        people: assignees?.map(({ login }) => login) ?? [],
        milestone: milestone?.title,
        due: milestone?.due_on,
      }));
  },
};
