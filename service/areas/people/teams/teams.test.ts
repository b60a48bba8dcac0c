/*
 * Runs the team endpoints, and the desktop window's commands for the same actions, against a test
 * cloud started afresh for each test that needs one. Most tests begin with startTeam, act as
 * registered accounts through requests, and then read the result back as one of those accounts.
 * Services are reached directly through cloud.use where a test needs a membership without an
 * invitation or a look at the state in the middle of an action. Several tests go through the web
 * app and the window in turn, so that both must give the same outcome.
 */
import { expect, onTestFinished, test } from "vitest";
import { isReadingRole } from "#common/people/teams.ts";
import { RIGHT_OF_ROLE, ROLES } from "#node/people/members.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createProjects } from "../../../services/projects.ts";
import { createTeamMemory } from "../../../services/teams/teamMemory.ts";
import { register, startTestCloud } from "../../../testing/testCloud.ts";
import { bookCall } from "../../usage/testing/calls.ts";

/**
 * Ada registers first, which makes her the operator of the service, and she owns the team. Ben is
 * put in as an admin directly, without an invitation. Tests that count members or read them by
 * position rely on just these two, in this order.
 */
async function startTeam() {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const [ada, ben] = [await register(cloud, "ada@example.org"), await register(cloud, "ben@example.org")];
  const { id } = (await ada.post("/v1/teams", { name: "Farm" })).body.team;
  cloud.use(createAccountPeople).members.add(id, ben.id, "admin");
  return { cloud, ada, ben, id, path: `/v1/teams/${id}` };
}

// Both lists are filtered from ROLES and so share its order. A new role with the right "read"
// fails here until isReadingRole knows it.
test("the pages know each role that may only read", () => {
  expect(ROLES.filter(isReadingRole)).toEqual(ROLES.filter((role) => RIGHT_OF_ROLE[role] === "read"));
});

test("an invitation ends with its sender's right to invite", async () => {
  const { cloud, ada, ben, id, path } = await startTeam();
  const accomplice = await register(cloud, "eve@example.org");
  await ben.post(`${path}/invites`, { email: "eve@example.org", role: "admin" });
  // The token is taken from the link before Ben loses his role, so the invitation was valid when
  // it was sent.
  const token = cloud.lastLink().replace("/invite/", "");
  await ada.patch(`/v1/rooms/spaces/${id}/members/${ben.id}/role`, { role: "member" });
  expect((await accomplice.post(`/v1/invites/${token}/accept`)).status).toBe(404);
  // The invitation is gone from the pending list too, and not merely refused when someone accepts
  // it.
  expect((await ada.get(`${path}/invites`)).body.invites).toEqual([]);
});

test.each(["web app", "window"])(
  "nobody can join a team while its last member leaves it in the %s",
  async (place) => {
    const { cloud, ada, ben } = await startTeam();
    const { team } = (await ada.post("/v1/teams", { name: "Mill" })).body;
    // The team needs a project, since the hook below looks at the invitations while that project
    // is being removed.
    cloud.use(createProjects).add({ teamId: team.id }, { title: "Wheel" });
    const listInvitations = () => cloud.use(createAccountPeople).invitations.pendingFor(ben.email);
    await ada.post(`/v1/teams/${team.id}/invites`, { email: ben.email, role: "member" });
    // Makes sure that the invitation was pending before, or the empty list below would prove
    // nothing.
    expect(listInvitations()).toHaveLength(1);
    const during: unknown[] = [];
    cloud.use(createProjects).onRemoval(() => void during.push(listInvitations()));
    const { status } =
      place === "window"
        ? await ada.post("/v1/people/REMOVE_TEAM_MEMBER", { id: team.id, memberId: ada.id })
        : await ada.delete(`/v1/teams/${team.id}/members/${ada.id}`);
    expect(status).toBe(200);
    // One inner list means that the hook ran exactly once, and its being empty means that the
    // invitation was already withdrawn by then. Had the hook never run, this would be [] and fail.
    expect(during).toEqual([[]]);
  },
);

test("a space that is no team keeps its rooms when its only member asks to leave it as a team", async () => {
  const { ada } = await startTeam();
  const { space } = (await ada.post("/v1/rooms/spaces", { name: "Garden" })).body;
  const listRooms = async () => (await ada.get(`/v1/rooms/spaces/${space.id}/rooms`)).body.rooms;
  const before = await listRooms();
  // Two empty lists would also be equal at the end, so there must be rooms to lose.
  expect(before).not.toHaveLength(0);
  const { status } = await ada.post("/v1/people/REMOVE_TEAM_MEMBER", { id: space.id, memberId: ada.id });
  expect(status).toBe(404);
  expect(await listRooms()).toEqual(before);
});

test("an export holds the facts that the account wrote, and a fact outlasts its author", async () => {
  const { ada, ben, id, path } = await startTeam();
  await ada.post(`${path}/memory`, { content: "Ada's fact" });
  await ben.post(`${path}/memory`, { content: "Ben's fact" });
  // An array has to match in length as well, so Ada's fact in Ben's export would fail here.
  expect((await ben.get("/v1/auth/export")).body.team_memories).toMatchObject([
    { team_id: id, content: "Ben's fact" },
  ]);
  await ben.delete("/v1/auth/me", { confirm: "DELETE" });
  expect((await ada.get(`${path}/memory`)).body.memories).toHaveLength(2);
});

test("a question gets a team's facts with their days, and the newest first, where it holds", async () => {
  const { cloud, ada, id, path } = await startTeam();
  for (const content of ["The code is KIS26", "The code is KIS27"])
    await ada.post(`${path}/memory`, { content });
  const facts = cloud.use(createTeamMemory).listForQuestion([id], id);
  // The day is taken from the cloud's clock, not from the machine's, and in UTC.
  const day = new Date(cloud.clock.now).toISOString().slice(0, 10);
  expect(facts.map(({ content }) => content)).toEqual(
    ["The code is KIS27", "The code is KIS26"].map((content) => `${content} (noted on ${day})`),
  );
});

test("the spend report counts this month's calls of the team, under pseudonyms, for administrators alone", async () => {
  const { cloud, ada, ben, id: teamId } = await startTeam();
  const { now } = cloud.clock;
  // No month has 40 days, so this call always falls before the start of the present one. The clock
  // is set back to now before the other calls are booked.
  cloud.clock.now -= 40 * 86_400_000;
  bookCall(cloud, ada.id, { teamId, costUsd: 100 });
  cloud.clock.now = now;
  // Booked without a team, so these 50 USD must not show up in the report.
  bookCall(cloud, ben.id, { costUsd: 50 });
  bookCall(cloud, ada.id, { teamId, costUsd: 1 });
  bookCall(cloud, ben.id, { teamId, costUsd: 3 });
  bookCall(cloud, ben.id, { teamId, costUsd: 2, status: "error" });

  const { body, text } = await ada.get("/v1/admin/analytics/team-spend");
  // Ada's 1 and Ben's 3 + 2 make 6, or 3 for each of the 2 seats. The failed call of 2 is the
  // waste, and still counts towards Ben's 5, which puts him first.
  expect(body).toMatchObject({
    team_name: "Farm",
    total_cost_usd: 6,
    avg_per_seat_usd: 3,
    seat_count: 2,
    waste_estimate_usd: 2,
    top_users: [{ cost_usd: 5 }, { cost_usd: 1 }],
  });
  expect(text).not.toContain(ben.id.slice(0, 8));
  // Ben is an admin of the team, but that role alone does not open this report.
  expect((await ben.get("/v1/admin/analytics/team-spend")).status).toBe(403);
});

test("whoever is removed leaves the remover's whiteboards too, unless told otherwise, and the owner goes by an operator", async () => {
  // Ada made the service's first account, and so is its operator.
  const { cloud, ada, ben, path } = await startTeam();
  const { members, boardParticipants } = cloud.use(createAccountPeople);
  const cleo = await register(cloud, "cleo@example.org");
  const { team } = (await ben.post("/v1/teams", { name: "Mill" })).body;
  for (const { id } of [ada, cleo]) members.add(team.id, id, "admin");
  // Cleo is an admin of the team, as Ada is, but not an operator, so she cannot remove its owner.
  expect((await cleo.delete(`/v1/teams/${team.id}/members/${ben.id}`)).status).toBe(403);
  expect((await ada.delete(`/v1/teams/${team.id}/members/${ben.id}`)).status).toBe(200);
  // Ada joined as an admin and now shows as "team_admin", so the team passed to her when its owner
  // was removed.
  expect((await ada.get("/v1/teams")).body.teams[0]).toMatchObject({ name: "Mill", role: "team_admin" });

  const { id: boardId } = (await ada.post("/v1/whiteboards", { title: "Opening day" })).body;
  const removeBen = async (query: string) => {
    // Ben is added to the board in each round, so that both removals start from the same state.
    boardParticipants.add(boardId, ben.id, { role: "editor" });
    const listed = (await ada.get(`${path}/members`)).body.members;
    expect(listed.at(-1)).toMatchObject({ email: ben.email, your_whiteboards: ["Opening day"] });
    await ada.delete(`${path}/members/${ben.id}${query}`);
    return (await ben.get(`/v1/whiteboards/${boardId}`)).status;
  };
  expect(await removeBen("?keep_whiteboards=true")).toBe(200);
  // The first removal took Ben out of the team, so he has to be put back before the second. The
  // team's id is the last part of the path.
  members.add(path.split("/").at(-1) ?? "", ben.id, "member");
  expect(await removeBen("")).toBe(404);
});

test("an operator removes a team's owner in the window, too", async () => {
  const { cloud, ada, ben } = await startTeam();
  const { team } = (await ben.post("/v1/teams", { name: "Mill" })).body;
  cloud.use(createAccountPeople).members.add(team.id, ada.id, "admin");
  // Ben owns this team, so the command goes through only because Ada is an operator.
  const removal = { id: team.id, memberId: ben.id };
  expect((await ada.post("/v1/people/REMOVE_TEAM_MEMBER", removal)).body).toMatchObject({ ok: true });
  expect((await ada.get("/v1/teams")).body.teams[0]).toMatchObject({ name: "Mill", role: "team_admin" });
});

test.each([
  ["is removed in the web app", ({ ada, ben, path }) => ada.delete(`${path}/members/${ben.id}`)],
  [
    "is removed in the window",
    ({ ada, ben, id }) => ada.post("/v1/people/REMOVE_TEAM_MEMBER", { id, memberId: ben.id }),
  ],
  ["is removed under Rooms", ({ ada, ben, id }) => ada.delete(`/v1/rooms/spaces/${id}/members/${ben.id}`)],
  ["leaves", ({ ben, path }) => ben.delete(`${path}/members/${ben.id}`)],
] satisfies [string, (team: Awaited<ReturnType<typeof startTeam>>) => Promise<unknown>][])(
  "whoever %s leaves the whiteboards of those with whom they share no other team",
  async (_, go) => {
    const team = await startTeam();
    const { cloud, ada, ben, id } = team;
    const { members } = cloud.use(createAccountPeople);
    const [cleo, dan] = [await register(cloud, "cleo@example.org"), await register(cloud, "dan@example.org")];
    const another = (await dan.post("/v1/teams", { name: "Mill" })).body.team;
    // Ben now shares two teams with Dan but only one with Cleo, which is the difference that the
    // last check rests on.
    members.add(another.id, ben.id, "member");
    const boards: string[] = [];
    for (const owner of [cleo, dan]) {
      members.add(id, owner.id, "member");
      const board = (await owner.post("/v1/whiteboards", { title: "Plans" })).body;
      // The answer to the owner's invite request is sent on unchanged as the body of Ben's request
      // to join.
      await ben.post("/v1/whiteboards/join", (await owner.post(`/v1/whiteboards/${board.id}/invite`)).body);
      boards.push(board.id);
    }
    const open = async () =>
      Promise.all(boards.map(async (board) => (await ben.get(`/v1/whiteboards/${board}`)).status));
    expect(await open()).toEqual([200, 200]);
    await go(team);
    // Ada, Cleo and Dan remain, which shows that Ben is really out, whichever way he went.
    expect((await ada.get(`${team.path}/members`)).body.members).toHaveLength(3);
    // Cleo's board is closed to Ben, while Dan's stays open because of their other team.
    expect(await open()).toEqual([404, 200]);
  },
);

test("whoever may only read in a team gets nobody's address but their own, in the web app and in the window", async () => {
  const { cloud, ada, ben, id, path } = await startTeam();
  const guest = await register(cloud, "guest@example.org");
  cloud.use(createAccountPeople).members.add(id, guest.id, "guest");
  const listAddresses = async (account: typeof ada) => {
    // The same addresses leave the service by three routes, and each has to hide them by the same
    // rule.
    const lists = [
      (await account.get(`${path}/members`)).body.members,
      (await account.post("/v1/people/GET_TEAM", { id })).body.team.members,
      (await account.post("/v1/people/LIST_TEAMS", {})).body.teams[0].members,
    ];
    return lists.map((members) => members.map(({ email }: { email: string }) => email));
  };
  // Hidden addresses come as empty strings, so the list keeps its length and order, with the guest
  // last.
  expect(await listAddresses(guest)).toEqual(Array(3).fill(["", "", guest.email]));
  expect(await listAddresses(ben)).toEqual(Array(3).fill([ada.email, ben.email, guest.email]));
  // Names stay visible to a guest; only the addresses are held back.
  expect((await guest.get(`${path}/members`)).body.members[0].name).toBe("ada");
});
