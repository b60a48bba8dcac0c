/** Each tracker against a local server that speaks the form of its API. */
import { once } from "node:events";
import { createServer, type IncomingHttpHeaders, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { json } from "node:stream/consumers";
import { expect, onTestFinished, test } from "vitest";
import type { WorkItem } from "#common/api/work/tasks.ts";
import { createAccountPeople } from "../../../../services/people.ts";
import { createProjects } from "../../../../services/projects.ts";
import { register } from "../../../../testing/testCloud.ts";
import { startWorkScene, WORK } from "../../testing/workScene.ts";

/**
 * What the answer function of a test is given of one request. Node lowers the names of headers, so
 * a test looks up x-api-key and not X-Api-Key.
 */
interface Question {
  /** With the query, decoded. */
  readonly path: string;
  /**
   * Kept apart from the path, so that a test can compare the path exactly and still read a page or
   * an offset by its name.
   */
  readonly query: URLSearchParams;
  readonly headers: IncomingHttpHeaders;
  // biome-ignore lint/suspicious/noExplicitAny: each API has its own.
  readonly body: any;
}
/**
 * Every field may be left out. An empty answer means status 200 without a body: JSON.stringify
 * gives undefined for it, and end() then writes nothing.
 */
interface Answer {
  readonly status?: number;
  readonly headers?: Record<string, string>;
  readonly body?: unknown;
}

/**
 * Listens on the loopback address and gives its origin without a slash at the end. The answer
 * function is called anew for each request, so a variable of the test, such as isBusy, can make
 * the first answer differ from the later ones.
 */
async function startTracker(answer: (question: Question) => Answer): Promise<string> {
  const server = createServer(async (request, response: ServerResponse) => {
    // A request's url is only its path and query, and the URL constructor needs a base for that.
    // The base's host is never read.
    const url = new URL(request.url ?? "", "http://tracker");
    const {
      status = 200,
      headers,
      body,
    } = answer({
      path: url.pathname,
      query: url.searchParams,
      headers: request.headers,
      body: request.method === "POST" ? await json(request) : undefined,
    });
    response.writeHead(status, headers).end(JSON.stringify(body));
  }).listen(0, "127.0.0.1");
  // Port 0 lets the system choose a free one. It is known only once the server listens, so
  // address() cannot be read before this.
  await once(server, "listening");
  // close() stops the taking of new connections, but those still in use may linger, so they are
  // cut as well.
  onTestFinished(() => server.close().closeAllConnections());
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/** Imports twice, so that every tracker's ids prove to be lasting, and gives the tasks, the oldest first. */
async function importFrom(
  provider: string,
  site: string,
  config: object,
  atlassianOrigin = site,
): Promise<readonly WorkItem[]> {
  // The value is a token, a blank, and the site that the token may go to. The end of the
  // variable's name is what a connection gives as its secret_ref.
  const env = { CORVANE_TRACKER_TOKEN_FARM: `right ${site}` };
  const { ada, project } = await startWorkScene({ atlassianOrigin, env });
  const connection = { provider, config, secret_ref: "FARM" };
  const { id } = (await ada.post(`${project}/connections`, connection)).body.connection;
  const first = (await ada.post(`${WORK}/connections/${id}/sync`)).body;
  const { items } = (await ada.get(`${project}/items`)).body;
  // The count has to agree with what the project lists, so whatever a tracker leaves out may be
  // neither counted nor stored. A refused sync does not throw by itself: its error body ends up in
  // this comparison, which then fails.
  expect(first).toEqual({ imported: items.length, skipped_existing: 0 });
  expect((await ada.post(`${WORK}/connections/${id}/sync`)).body).toMatchObject({ imported: 0 });
  // The project lists its newest task first; turned round, the tasks follow the order in which the
  // tracker gave them.
  return items.reverse();
}

/**
 * HTTP Basic authentication joins a user and a password with a colon. For Jira the user is the
 * email of the config, for OpenProject it is the fixed word apikey.
 */
const basic = (text: string) => `Basic ${Buffer.from(text).toString("base64")}`;
const assignedTo = (ref: string) => ({ kind: "human", ref });
/**
 * A due date becomes midnight in UTC of its day: GitHub's 07:00 on that day and the bare
 * 2031-03-10 of the others both have to end here.
 */
const MARCH_10 = "2031-03-10T00:00:00.000Z";

test("GitHub: page by page, without pull requests, and the tracker's wish for a pause is heeded", async () => {
  const issue = (id: number, more = {}) => ({
    id,
    title: `Issue ${id}`,
    body: null,
    html_url: `https://github.example/${id}`,
    labels: [{ name: "bug" }],
    ...more,
  });
  // One milestone gives two things: the label milestone:Spring and the due date, whose hour is
  // dropped.
  const milestone = { title: "Spring", due_on: "2031-03-10T07:00:00Z" };
  // The mere presence of pull_request, even as an empty object, marks issue 2 as no issue. Of the
  // three, 1 and 3 are left.
  const pages = [
    [
      issue(1, { milestone, assignees: [{ login: "ben" }, { login: "cleo" }] }),
      issue(2, { pull_request: {} }),
    ],
    [issue(3)],
  ];
  let isBusy = true;
  const site = await startTracker(({ path, query, headers }) => {
    if (headers.authorization !== "Bearer right" || path !== "/repos/farm/gate/issues")
      return { status: 401 };
    if (isBusy) {
      isBusy = false;
      // The reset is given in whole seconds and lies at the present one, so the pause is over as
      // soon as it is asked for and the test does not have to wait long.
      const reset = String(Math.floor(Date.now() / 1_000));
      return { status: 403, headers: { "x-ratelimit-remaining": "0", "x-ratelimit-reset": reset } };
    }
    const page = Number(query.get("page"));
    // Pages count from 1, so page 1 of 2 has a next link and page 2 has none. The link leads to
    // another host on purpose: issue 3 is found only if the next page is asked for by its number
    // at the same site.
    const more = page < pages.length ? { link: '<https://elsewhere.example/>; rel="next"' } : undefined;
    return { ...(more && { headers: more }), body: pages[page - 1] };
  });
  // The owner is given with a blank in front, which must be gone from the path that the server
  // compares. A task has room for one assignee, so the first is taken and the description names
  // both.
  expect(await importFrom("github", site, { owner: " farm", repo: "gate" })).toMatchObject([
    {
      labels: ["bug", "milestone:Spring"],
      due_at: MARCH_10,
      assignment: assignedTo("ben"),
      description: "Assigned to ben, cleo\n\nhttps://github.example/1",
    },
    { title: "Issue 3", due_at: null, assignment: { kind: "unassigned" } },
  ]);
});

test("Jira: a token with scopes is taken to Atlassian's own address, and descriptions become text", async () => {
  const text = (value: string, marks?: object[]) => ({ type: "text", text: value, marks });
  const paragraph = (...content: object[]) => ({ type: "paragraph", content });
  // Each argument after the type is one list item, given as the array of its blocks. An empty
  // array makes an item without content, which still has to show as a bare dash.
  const list = (type: string, ...items: object[][]) => ({
    type,
    content: items.map((content) => ({ type: "listItem", content })),
  });
  // The last node has a type that no converter can know. Its own kind is lost, but the text inside
  // it has to be kept.
  const description = {
    type: "doc",
    version: 1,
    content: [
      paragraph(
        text("Ask "),
        { type: "mention", attrs: { text: "@Ben" } },
        { type: "hardBreak" },
        text("here", [{ type: "link", attrs: { href: "https://x.example" } }]),
      ),
      list("bulletList", [paragraph(text("one")), list("orderedList", [paragraph(text("two"))])], []),
      { type: "unheardOf", content: [paragraph(text("three"))] },
    ],
  };
  const issue = (id: string, fields: object) => ({
    id,
    key: `ABC-${id}`,
    fields: { summary: `Issue ${id}`, ...fields },
  });
  // One server plays both the Jira site and Atlassian's own address, since importFrom passes its
  // origin for both. Only the paths under /ex/jira/c1 belong to the latter.
  const site = await startTracker(({ path, headers, body }) => {
    // The cloud's id has to be asked for without the token. If it came along, the id would be
    // "leaked", and no later path would match c1.
    if (path === "/_edge/tenant_info") return { body: { cloudId: headers.authorization ? "leaked" : "c1" } };
    // Whoever it does not know may search, and finds nothing.
    if (path === "/rest/api/3/search/jql") return { body: { issues: [], isLast: true } };
    const isKnown = headers.authorization === basic("ada@example.org:right");
    // A 403 means that the token is known and merely lacks the scope for this question, so the
    // import must go on. A 401 must end it, because the search below insists on a known token.
    if (path === "/ex/jira/c1/rest/api/3/myself") return { status: isKnown ? 403 : 401 };
    if (path !== "/ex/jira/c1/rest/api/3/search/jql") return { status: 401 };
    expect(isKnown).toBe(true);
    expect(body.jql).toContain('project = "ABC" AND statusCategory != Done');
    // The first question has no nextPageToken and gets issue 1 with the token "more". The second
    // hands that back and gets issue 2 with isLast.
    return {
      body: body.nextPageToken
        ? { issues: [issue("2", { description: null, assignee: null })], isLast: true }
        : {
            issues: [
              issue("1", {
                description,
                labels: ["gate"],
                assignee: { displayName: "Ben Moor" },
                duedate: "2031-03-10",
              }),
            ],
            nextPageToken: "more",
          },
    };
  });
  // The slash at the end must not be doubled in the links, which are expected as the site followed
  // by /browse/ABC-1.
  const config = { base_url: `${site}/`, project_key: "ABC", email: "ada@example.org" };
  expect(await importFrom("jira", site, config)).toMatchObject([
    {
      title: "Issue 1",
      description: `Ask @Ben\nhere (https://x.example)\n\n- one\n  1. two\n- \n\nthree\n\n${site}/browse/ABC-1`,
      labels: ["gate"],
      due_at: MARCH_10,
      assignment: assignedTo("Ben Moor"),
    },
    { title: "Issue 2", description: `${site}/browse/ABC-2` },
  ]);
  // With an unknown email the site's own search would look like a project without issues. The
  // import has to fail instead, and the expectation within importFrom is what throws.
  await expect(importFrom("jira", site, { ...config, email: "left@example.org" })).rejects.toThrow(
    "tracker_failed",
  );
});

test("Plane: an older server's path, ids in place of records, and a cursor that it ignores", async () => {
  // The number 7 and the project's identifier GATE together make the GATE-7 of the link.
  const item = (id: string, more: object) => ({
    id,
    name: `Item ${id}`,
    description_html: "<p>one</p><p>two</p>",
    sequence_id: 7,
    ...more,
  });
  // The keys are what follows projects/ in the path, and any other path gets 404. Item a names its
  // state, label and assignee by ids, which the other lists resolve; item b carries its state as a
  // record whose group is completed, so it is left out. The members come as a bare array, without
  // results around them.
  const lists: Record<string, unknown> = {
    "": { results: [{ id: "p1", identifier: "GATE" }], next_page_results: false },
    "p1/issues/": {
      results: [
        item("a", { state: "s1", labels: ["l1"], assignees: ["m1"], target_date: "2031-03-10" }),
        item("b", { state: { id: "s2", group: "completed" } }),
      ],
      next_cursor: "100:1:0",
      next_page_results: true,
    },
    "p1/states/": { results: [{ id: "s1", name: "Doing", group: "started" }] },
    "p1/labels/": { results: [{ id: "l1", name: "gate" }] },
    "p1/members/": [{ id: "m1", display_name: "Ben Moor" }],
  };
  const site = await startTracker(({ path, headers }) => {
    // The query is not looked at, so every cursor gets the same page, which again promises a next
    // one. The import has to notice this, stop, and count item a once.
    const body = lists[path.replace("/api/v1/workspaces/farm/projects/", "")];
    return headers["x-api-key"] === "right" && body ? { body } : { status: 404 };
  });
  // The project is given by its identifier, and the first list turns GATE into the id p1 that the
  // other paths need.
  const config = { base_url: site, workspace: "farm", project_id: "GATE" };
  expect(await importFrom("plane", site, config)).toMatchObject([
    {
      title: "Item a",
      description: `one\n\ntwo\n\n${site}/farm/browse/GATE-7/`,
      labels: ["gate"],
      due_at: MARCH_10,
      assignment: assignedTo("Ben Moor"),
    },
  ]);
});

test("OpenProject: under a path, with smaller pages than were asked for", async () => {
  // Only package 1 has somebody assigned. The others have the link all the same, with a null href,
  // and must come out as unassigned.
  const workPackages = [1, 2, 3].map((id) => ({
    id,
    subject: `Package ${id}`,
    description: { raw: "**Now**" },
    dueDate: "2031-03-10",
    _links: { assignee: id === 1 ? { title: "Ben Moor" } : { href: null }, type: { title: "Bug" } },
  }));
  const site = await startTracker(({ path, query, headers }) => {
    if (headers.authorization !== basic("apikey:right")) return { status: 401 };
    if (path !== "/open/api/v3/projects/gate/work_packages") return { status: 404 };
    // The operator o stands for open statuses, so leaving out closed packages is asked of the
    // server and not done afterwards.
    expect(JSON.parse(query.get("filters") ?? "")).toEqual([{ status: { operator: "o", values: [] } }]);
    const offset = Number(query.get("offset"));
    // The offset is the number of a page, not of packages: 1 gives slice(0, 2), and 2 gives
    // slice(2, 4), which holds package 3 alone.
    const elements = workPackages.slice(offset * 2 - 2, offset * 2);
    // Pages hold 2 whatever size was asked for. A page shorter than the request is therefore no
    // sign of the end; only the total of 3 tells.
    return { body: { total: 3, pageSize: 2, offset, _embedded: { elements } } };
  });
  // The path /open belongs to the address and has to be kept in the API's requests as well as in
  // the links.
  const address = `${site}/open`;
  expect(await importFrom("openproject", address, { base_url: address, project_id: "gate" })).toMatchObject([
    {
      description: `**Now**\n\n${address}/work_packages/1`,
      labels: ["Bug"],
      due_at: MARCH_10,
      assignment: assignedTo("Ben Moor"),
    },
    {},
    { title: "Package 3", assignment: { kind: "unassigned" } },
  ]);
});

test("monday.com: columns by their types, refusals that come as answers, and nothing that is done", async () => {
  const column = (type: string, text: string, title = type) => ({ type, text, column: { title } });
  const item = (id: string, ...column_values: object[]) => ({
    id,
    name: `Item ${id}`,
    url: `https://farm.monday.example/${id}`,
    column_values,
  });
  // Two columns hold dates. The one titled Due has to win over the earlier Begun, and of its time
  // span the end counts.
  const first = item(
    "1",
    column("date", "2031-01-01", "Begun"),
    column("timeline", "2031-02-01 - 2031-03-10", "Due"),
    column("people", "Ben Moor, Cleo"),
    column("tags", "gate, wood"),
    column("long_text", "Paint it."),
  );
  const done = { ...column("status", "Done"), is_done: true };
  let isBusy = true;
  const site = await startTracker(({ path, headers, body }) => {
    if (headers.authorization !== "right" || path !== "/v2") return { status: 401 };
    if (isBusy) {
      isBusy = false;
      // monday.com refuses with status 200 and a list of errors, so the status alone tells
      // nothing. A wait of 0 seconds lets the import ask again at once.
      const extensions = { code: "COMPLEXITY_BUDGET_EXHAUSTED", retry_in_seconds: 0 };
      return { body: { data: null, errors: [{ message: "Too complex", extensions }] } };
    }
    if (body.variables.cursor)
      return { body: { data: { next_items_page: { cursor: null, items: [item("2", done), item("3")] } } } };
    // The first question names the board and has no cursor. Later ones have it, and are answered
    // above.
    expect(body.variables).toEqual({ board: ["12"] });
    return { body: { data: { boards: [{ items_page: { cursor: "more", items: [first] } }] } } };
  });
  expect(await importFrom("monday", site, { board_id: "12" })).toMatchObject([
    {
      title: "Item 1",
      description: "Paint it.\n\nAssigned to Ben Moor, Cleo\n\nhttps://farm.monday.example/1",
      labels: ["gate", "wood"],
      due_at: MARCH_10,
      assignment: assignedTo("Ben Moor"),
    },
    { title: "Item 3" },
  ]);
});

test("a project's connection ends with the membership of whoever added it", async () => {
  // Any request gets an empty list, so the sync's status depends on the membership alone.
  const site = await startTracker(() => ({ body: [] }));
  // The address after the site names whose connections may use the token. It counts only once
  // confirmed, hence the update of the account below.
  const env = { CORVANE_TRACKER_TOKEN_FARM: `right ${site} ben@example.org` };
  const { ada, cloud } = await startWorkScene({ env });
  const ben = await register(cloud, "ben@example.org");
  cloud.db.prepare("UPDATE accounts SET email_verified_at = 1 WHERE id = ?").run(ben.id);
  const { team } = (await ada.post("/v1/teams", { name: "Farm" })).body;
  const { members } = cloud.use(createAccountPeople);
  members.add(team.id, ben.id, "member");
  const { id } = cloud.use(createProjects).add({ teamId: team.id }, { title: "Harvest" });
  const connection = { provider: "github", config: { owner: "farm", repo: "gate" }, secret_ref: "FARM" };
  const { body } = await ben.post(`${WORK}/projects/${id}/connections`, connection);
  // It is ada who asks both times, for a connection that ben has added. Between 200 and 409
  // nothing changes but his membership.
  const sync = async () => (await ada.post(`${WORK}/connections/${body.connection.id}/sync`)).status;
  expect(await sync()).toBe(200);
  members.remove(ada.id, team.id, ben.id);
  expect(await sync()).toBe(409);
});

test("a token goes only to the site that its setting names, and only for whom it names", async () => {
  // Notes the authorization of every request that arrives, so an empty list proves that a refused
  // sync has sent no token.
  const asked: string[] = [];
  const site = await startTracker(({ headers }) => {
    asked.push(headers.authorization ?? "");
    return headers.authorization === "Bearer wrong"
      ? { status: 401 }
      : { status: 429, headers: { "retry-after": "3600" } };
  });
  // FARM's site ends with a slash and is followed by two addresses, ELSEWHERE names another site,
  // NOWHERE names none, and OTHER lacks the prefix that makes a variable a tracker's token.
  const { ada, project, cloud } = await startWorkScene({
    env: {
      CORVANE_TRACKER_TOKEN_FARM: `right ${site}/ ben@example.org, cleo@example.org`,
      CORVANE_TRACKER_TOKEN_OLD: `wrong ${site}`,
      CORVANE_TRACKER_TOKEN_ELSEWHERE: "right https://tracker.example",
      CORVANE_TRACKER_TOKEN_NOWHERE: "right",
      OTHER: "right",
    },
  });
  const connect = (secret_ref: string, provider: string, config: object) =>
    ada.post(`${project}/connections`, { provider, config, secret_ref });
  const sync = async (...connection: Parameters<typeof connect>) => {
    const { body } = await connect(...connection);
    return ada.post(`${WORK}/connections/${body.connection.id}/sync`);
  };
  // A GitHub connection has no address of its own; the site in the token's setting decides where
  // its requests go.
  const repository = { owner: "farm", repo: "gate" };
  const openProject = { base_url: site, project_id: "gate" };

  // Refused on connecting already: a repository that would climb out of its path, a project key
  // that would close its quotes and widen the search, a scheme other than HTTP, and an unknown
  // provider.
  for (const [provider, config] of [
    ["github", { owner: "farm", repo: "../../user" }],
    ["jira", { base_url: site, project_key: 'A" OR project = "B', email: "ada@example.org" }],
    ["openproject", { ...openProject, base_url: "ftp://tracker.example" }],
    ["other", {}],
  ] as const)
    expect((await connect("FARM", provider, config)).status).toBe(400);

  // Connecting succeeds with any name of a secret; the refusal comes only with the sync.
  expect((await sync("OTHER", "github", repository)).status).toBe(409);
  expect((await sync("ELSEWHERE", "openproject", openProject)).status).toBe(409);
  expect((await sync("NOWHERE", "openproject", openProject)).status).toBe(409);
  // Has to stand before the next two syncs, which do reach the server.
  expect(asked).toEqual([]);
  expect((await sync("OLD", "github", repository)).body.message).toBe(
    "GitHub does not accept the access token.",
  );
  // The 3600 seconds of the retry-after header become 60 minutes. FARM's list does not name ada,
  // yet her sync gets as far as the tracker.
  expect((await sync("FARM", "github", repository)).body.message).toBe(
    "GitHub takes no more requests for now. Import again in 60 minutes.",
  );

  // Registers somebody with a project of their own and lets them use FARM there, so only the
  // address and its confirmation differ between the calls.
  const syncAs = async (email: string, isConfirmed: boolean) => {
    const user = await register(cloud, email);
    cloud.db
      .prepare("UPDATE accounts SET email_verified_at = ? WHERE id = ?")
      .run(isConfirmed ? 1 : null, user.id);
    const own = (await user.post("/v1/projects", { title: "Own" })).body.project;
    const connection = { provider: "github", config: repository, secret_ref: "FARM" };
    const { body } = await user.post(`${WORK}/projects/${own.id}/connections`, connection);
    return (await user.post(`${WORK}/connections/${body.connection.id}/sync`)).status;
  };
  expect(await syncAs("eve@example.org", true), "knowing the name is not enough").toBe(409);
  expect(await syncAs("cleo@example.org", false), "listed, but not confirmed").toBe(409);
  // 502 means that ben has passed the check and the tracker itself then refused with its 429.
  expect(await syncAs("ben@example.org", true), "the tracker was asked").toBe(502);
});
