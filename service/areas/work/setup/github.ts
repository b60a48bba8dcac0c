/** Reads a repository's open issues through GitHub's REST API. The token goes to that API and nowhere else. */
import { z } from "zod";
import { refuse } from "../../../errors.ts";

/**
 * Fetches a repository's open issues page by page and checks the shape of each page before using
 * it. The result is complete or there is none: a failed request, an unreadable answer or too many
 * pages throws, and the pages read so far are dropped.
 */
export const GITHUB_API = "https://api.github.com";
const PAGE_SIZE = 100;
const MAX_PAGES = 100;
const TIMEOUT_MS = 20_000;

/**
 * Labels may come as plain strings or as objects with a name; both end up as strings.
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
    milestone: z.object({ title: z.string(), due_on: z.string().nullish() }).nullish(),
  }),
);
export type Issue = z.output<typeof issuePage>[number];

const REASONS = new Map([
  [301, "The repository has moved. Add a connection with its new name."],
  [401, "GitHub does not accept the access token."],
  [403, "GitHub refused the request. The token may lack the right, or have reached its rate limit."],
  [404, "GitHub knows no such repository, or the token may not read it."],
]);

const failed = (message: string) => refuse(502, "tracker_failed", message);

export async function fetchOpenIssues(repositoryUrl: string, token: string): Promise<Issue[]> {
  const issues: Issue[] = [];
  for (let page = 1; page <= MAX_PAGES; page++) {
    // Pages are counted here, and no redirect is followed: an address from a reply never gets the token.
    const reply = await fetch(
      `${repositoryUrl}/issues?state=open&direction=asc&per_page=${PAGE_SIZE}&page=${page}`,
      {
        headers: { accept: "application/vnd.github+json", authorization: `Bearer ${token}` },
        redirect: "manual",
        signal: AbortSignal.timeout(TIMEOUT_MS),
      },
    ).catch(() => {
      throw failed("GitHub could not be reached.");
    });
    // An unreadable body becomes undefined instead of throwing here, so that the status, checked
    // next, can give the more useful message.
    const { data } = issuePage.safeParse(await reply.json().catch(() => undefined));
    if (!reply.ok) throw failed(REASONS.get(reply.status) ?? `GitHub answered with status ${reply.status}.`);
    if (!data) throw failed("GitHub's answer could not be read.");
    // GitHub lists pull requests among the issues, so a full page may add fewer than 100. The end
    // is therefore taken from the `link` header and not from a count.
    issues.push(...data.filter(({ pull_request }) => !pull_request));
    if (!reply.headers.get("link")?.includes('rel="next"')) return issues;
  }
  // Reached only if the last permitted page still announces another.
  throw failed(
    `The repository has more than ${MAX_PAGES * PAGE_SIZE} open issues, which is too many to import.`,
  );
}
