/** Every role against every action of teams, spaces, boards and groups, and who takes over when an owner goes. */
import { expect, onTestFinished, test } from "vitest";
import { RIGHT_OF_ROLE, ROLES, type Role } from "#node/people/members.ts";
import { createAccountPeople } from "../../services/people.ts";
import { register, startTestCloud } from "../../testing/testCloud.ts";
import { type ChatUser, keysFor, setUpChatScene } from "../chat/testing/chatScene.ts";

/**
 * One cloud serves the cases here apart from the one about limits, which starts its own. Cases
 * don't disturb each other because each registers new users and makes its own things.
 */
const scene = setUpChatScene();
/**
 * Reaches the services directly, past the routes and their checks, so a case can hand out a role
 * without anybody inviting or accepting.
 */
const people = () => scene.cloud.use(createAccountPeople);

/** Makes a thing of the owner's, in which the actor has the role and the other account is an ordinary member. */
type SetUp = (
  owner: ChatUser,
  role: string,
  actor: ChatUser | undefined,
  other: ChatUser,
) => Promise<Record<string, string>>;

/**
 * Serves the kinds "team" and "space" alike, which differ in the routes that are tried. The keys
 * of the result are the names that stand after a colon in those routes, so a new placeholder needs
 * an entry here.
 */
const team: SetUp = async (owner, role, actor, other) => {
  const { id } = people().teams.add(owner.id, "Team");
  people().members.add(id, other.id, "member");
  // Without an actor nobody is added: the owner has a role from making the team, and a stranger
  // must have none.
  if (actor) people().members.add(id, actor.id, role as Role);
  // The deletion of this key further down the list needs one that exists, and so does that of the
  // memory below.
  await owner.post(`/v1/teams/${id}/keys/openai`, { key: "k" });
  const { memory } = (await owner.post(`/v1/teams/${id}/memory`, { content: "x" })).body;
  const invite = people().invitations.invite(owner.id, id, "invited@example.org", "member").id;
  // No room is made here: the first one that the new team already has is taken. Without one, the
  // id would be empty and the room's routes would lead nowhere.
  const room = people().rooms.listOfSpace(id)[0]?.id ?? "";
  const entry = people().rooms.post(room, owner.id, "", [{ kind: "message", content: "x" }])[0]?.id ?? "";
  return { id, invite, memory: memory.id, room, entry };
};
/**
 * The other account starts as a viewer, and the actions later turn it into a guest and then remove
 * it, in that order.
 */
const board: SetUp = async (owner, role, actor, other) => {
  const { id } = (await owner.post("/v1/whiteboards", { title: "Board" })).body;
  people().boardParticipants.add(id, other.id, { role: "viewer" });
  if (actor) people().boardParticipants.add(id, actor.id, { role: role as "editor" });
  return { id };
};
/**
 * The role goes unused, since whoever is added to a group is an ordinary member and its owner is
 * whoever made it.
 */
const group: SetUp = async (owner, _role, actor, other) => {
  const { id } = (await owner.post("/v1/social/groups", { name: "Group" })).body.group;
  // For the owner's and the stranger's turn there is no actor, so the second request carries no
  // account and adds nobody.
  for (const member of [other, actor])
    await owner.post(`/v1/social/groups/${id}/members`, { userId: member?.id });
  const text = { title: "x", content: "x" };
  // The other account writes the thread, not the actor. An ordinary member who tries to delete it
  // is therefore after somebody else's, which is why only the owner may.
  const { thread } = (await other.post(`/v1/social/groups/${id}/threads`, text)).body;
  return { id, thread: thread.id };
};

/**
 * Roles are lists of words with one space between them. Each of the next two lists contains the
 * one before it, so a role added here may also do whatever writers and readers may.
 */
const MANAGERS = "owner admin lead parent";
const WRITERS = `${MANAGERS} project_admin member`;
const ALL = `${WRITERS} viewer guest`;
/**
 * One answer fits both kinds of question: grouping reads "groups", and extraction reads
 * "decisions", which may be empty.
 */
const SYNTHESIS = '{"groups": [{"title": "x", "notes": [1]}], "decisions": []}';
/**
 * Holds the fields of many different requests at once, so that most actions need no body of their
 * own. It is also recognised by identity further down, so a copy of it wouldn't be treated the
 * same.
 */
const BODY = {
  name: "x",
  title: "x",
  content: "x",
  message: "x",
  question: "x",
  prompt: "x",
  key: "k",
  mode: "chat",
};

/** For each kind its roles, then each action with the roles that may do it, in an order in which all can be done. */
const KINDS: Record<string, [SetUp, string, [request: string, allowed: string, body?: object][]]> = {
  team: [
    team,
    ALL,
    [
      ["GET /v1/teams/:id/members", ALL],
      ["PATCH /v1/teams/:id", MANAGERS],
      ["POST /v1/teams/:id/invite", "owner project_admin", { email: "a@example.org", role: "viewer" }],
      ["POST /v1/teams/:id/invite", "owner", { email: "b@example.org", role: "project_admin" }],
      ["GET /v1/teams/:id/invites", MANAGERS],
      ["POST /v1/teams/:id/invites", MANAGERS, { email: "c@example.org", role: "admin" }],
      ["DELETE /v1/teams/:id/invites/:invite", MANAGERS],
      ["GET /v1/teams/:id/keys", MANAGERS],
      ["POST /v1/teams/:id/keys/groq", MANAGERS],
      ["DELETE /v1/teams/:id/keys/openai", MANAGERS],
      ["GET /v1/teams/:id/locked-fields", ALL],
      ["PUT /v1/teams/:id/locked-fields", MANAGERS, {}],
      ["GET /v1/teams/:id/projects", ALL],
      ["POST /v1/teams/:id/projects", WRITERS],
      ["GET /v1/teams/:id/memory", ALL],
      ["POST /v1/teams/:id/memory", WRITERS],
      ["DELETE /v1/teams/:id/memory/:memory", WRITERS],
      ["DELETE /v1/teams/:id/members/:other", MANAGERS],
    ],
  ],
  space: [
    team,
    ALL,
    [
      ["GET /v1/rooms/spaces/:id/members", ALL],
      ["GET /v1/rooms/spaces/:id/rooms", ALL],
      ["POST /v1/rooms/spaces/:id/rooms", WRITERS],
      ["PATCH /v1/rooms/room/:room", WRITERS],
      ["GET /v1/rooms/room/:room/entries", ALL],
      ["POST /v1/rooms/room/:room/entries", WRITERS],
      ["PATCH /v1/rooms/room/:room/canvas-positions", WRITERS, { positions: [] }],
      ["GET /v1/rooms/room/:room/ambient", ALL],
      ["POST /v1/rooms/room/:room/ask", WRITERS, { ...BODY, endpoints: keysFor("openai") }],
      ["POST /v1/rooms/room/:room/ambient/refresh", WRITERS, { endpoints: keysFor("openai") }],
      ["POST /v1/rooms/room/:room/aside", ALL, { ...BODY, contextEntries: [], endpoints: keysFor("openai") }],
      ["POST /v1/rooms/room/:room/cluster-synthesize", WRITERS, { endpoints: keysFor("openai") }],
      ["POST /v1/rooms/room/:room/extract-decisions", WRITERS, { endpoints: keysFor("openai") }],
      ["DELETE /v1/rooms/room/:room/entries/:entry", MANAGERS],
      ["GET /v1/rooms/spaces/:id/invites", MANAGERS],
      ["DELETE /v1/rooms/spaces/:id/invites/:invite", MANAGERS],
      ["POST /v1/rooms/spaces/:id/invites", MANAGERS, { email: "d@example.org", role: "admin" }],
      ["PATCH /v1/rooms/spaces/:id/members/:other/role", MANAGERS, { role: "guest" }],
      ["DELETE /v1/rooms/spaces/:id/members/:other", MANAGERS],
    ],
  ],
  board: [
    board,
    "owner editor guest viewer",
    [
      ["GET /v1/whiteboards/:id", "owner editor guest viewer"],
      ["GET /v1/whiteboards/:id/participants", "owner editor guest viewer"],
      ["PATCH /v1/whiteboards/:id", "owner editor guest"],
      ["POST /v1/whiteboards/:id/participants/heartbeat", "owner editor guest viewer"],
      ["POST /v1/whiteboards/:id/invite", "owner editor"],
      ["PATCH /v1/whiteboards/:id/participants/:other", "owner editor", { role: "guest" }],
      ["DELETE /v1/whiteboards/:id/participants/:other", "owner editor"],
      ["PATCH /v1/whiteboards/:id/participants/:owner", "", { role: "viewer" }],
      ["DELETE /v1/whiteboards/:id/participants/:owner", ""],
      ["DELETE /v1/whiteboards/:id", "owner"],
    ],
  ],
  group: [
    group,
    "owner member",
    [
      ["GET /v1/social/groups/:id", "owner member"],
      ["GET /v1/social/groups/:id/threads", "owner member"],
      ["POST /v1/social/groups/:id/threads", "owner member"],
      ["DELETE /v1/social/groups/:id/threads/:thread", "owner"],
      ["GET /v1/social/shared/group/:id", "owner member"],
      ["DELETE /v1/social/groups/:id/members/:other", "owner"],
      ["POST /v1/social/groups/:id/members", "owner"],
      ["DELETE /v1/social/groups/:id/members/:owner", ""],
      ["DELETE /v1/social/groups/:id", "owner"],
    ],
  ],
};

/**
 * The tuple type lets callers take the three apart without checking for undefined.
 */
const newUsers = async () => [await scene.newUser(), await scene.newUser(), await scene.newUser()] as const;

// Each role gets new users and a new thing, and then runs through all the actions on that one
// thing. What an action removes is gone for those after it, so deletions belong behind whatever
// still needs their target.
test.each(Object.entries(KINDS))("who may do what in a %s", async (_kind, [setUp, roles, actions]) => {
  for (const role of [...roles.split(" "), "stranger"]) {
    const [owner, guest, other] = await newUsers();
    // Two roles are played without an added actor. The owner acts through the account that made
    // the thing, and the stranger through one that was never let in.
    const ids = await setUp(owner, role, ["owner", "stranger"].includes(role) ? undefined : guest, other);
    const known: Record<string, string> = { ...ids, owner: owner.id, other: other.id };
    for (const [request, allowed, body = BODY] of actions) {
      // Placeholders are filled before the text is split at its space. With the team "t1" and the
      // other account "u3", "DELETE /v1/teams/:id/members/:other" becomes the method "DELETE" and
      // the path "/v1/teams/t1/members/u3". An unknown name becomes empty.
      const [method = "", path = ""] = request.replace(/:(\w+)/g, (_, name) => known[name] ?? "").split(" ");
      // Every request starts from the same state, with one answer waiting, whether it asks a model
      // or not.
      scene.vendors.reset();
      scene.vendors.answerNext(SYNTHESIS);
      // A shared body also names the other account, which adding a member to a group needs. An
      // action with its own body sends exactly that.
      const { status } = await (role === "owner" ? owner : guest).send(
        method,
        path,
        method === "GET" ? undefined : body === BODY ? { ...BODY, userId: other.id } : body,
      );
      // A stranger gets 404 even for reading, so the answer doesn't tell that the thing exists.
      // Members who lack the right get 403: a viewer who renames a team, for example. An empty
      // list of roles splits into one empty word, which matches no role, so there even the owner
      // gets 403.
      const expected = role === "stranger" ? 404 : allowed.split(" ").includes(role) ? 200 : 403;
      // The label names role and request, since one case covers hundreds of them.
      expect(status, `${role}: ${request}`).toBe(expected);
    }
  }
});

// The owner's account is deleted while a team, a whiteboard and a group still have members, and
// each must pass to the same person. Then the others go one by one, until the member with the
// fewest rights is the only one left.
test("the last administrator stays, and when that account goes the one with the most rights takes over", async () => {
  // Whoever joined first may read only.
  const [owner, reader, newer] = await newUsers();
  // This account is registered last but joins before the newer one, so it is the order of joining
  // that decides between equal roles, not the age of the account.
  const older = await scene.newUser();
  const { members, boardParticipants, teams } = people();
  const { id: teamId } = teams.add(owner.id, "Team");
  const { id: boardId } = (await owner.post("/v1/whiteboards", { title: "Board" })).body;
  for (const [user, role, boardRole] of [
    [reader, "guest", "viewer"],
    [older, "member", "editor"],
    [newer, "member", "editor"],
  ] as const) {
    // The rows go in one at a time because their order is the order of joining: the reader first,
    // with the least rights, then two equals.
    members.add(teamId, user.id, role);
    boardParticipants.add(boardId, user.id, { role: boardRole });
  }
  // The set-up adds its last argument first, so in the group, too, the older one joins before the
  // newer. That one also writes the thread "x".
  const inGroup = await group(owner, "member", newer, older);
  const { room } = (await owner.post(`/v1/rooms/spaces/${teamId}/rooms`, { name: "Plans" })).body;
  const entries = `/v1/rooms/room/${room.id}/entries`;
  await owner.post(entries, { kind: "decision", content: "The oak floor stays." });
  await owner.post(`/v1/social/groups/${inGroup.id}/threads`, { title: "Autumn", content: "The sea?" });

  // The owner can neither step down nor leave while nobody else manages the team. Both attempts
  // must fail before the account is deleted, or the succession below would start from another
  // state.
  const own = `/v1/rooms/spaces/${teamId}/members/${owner.id}`;
  expect((await owner.patch(`${own}/role`, { role: "member" })).body.error).toBe("LAST_ADMINISTRATOR");
  expect((await owner.delete(own)).body.error).toBe("LAST_ADMINISTRATOR");

  await owner.delete("/v1/auth/me", { confirm: "DELETE" });
  // Four belonged to the team, so three are left. The route has its own words for roles: a manager
  // is listed as "team_admin" and a guest as "external".
  expect((await older.get("/v1/teams")).body.teams).toMatchObject([{ role: "team_admin", memberCount: 3 }]);
  expect((await newer.get("/v1/teams")).body.teams).toMatchObject([{ role: "member" }]);
  expect((await reader.get("/v1/teams")).body.teams).toMatchObject([{ role: "external" }]);
  expect((await older.get(`/v1/whiteboards/${boardId}`)).body.my_role).toBe("owner");
  expect((await newer.get(`/v1/social/groups/${inGroup.id}`)).body.group.ownerId).toBe(older.id);

  // What the owner wrote for others stays, without the name.
  expect((await newer.get(entries)).body.entries).toMatchObject([
    { content: "The oak floor stays.", author: { id: "", name: "Somebody who has left" } },
  ]);
  // The owner's thread was written later and is listed first. The older member's "x" is still
  // there, and no name is asserted for it.
  expect((await newer.get(`/v1/social/groups/${inGroup.id}/threads`)).body.threads).toMatchObject([
    { title: "Autumn", author: "Somebody who has left" },
    { title: "x" },
  ]);

  // With both members gone, only the guest remains. Even the lowest role is raised then, so that
  // the team still has somebody to manage it.
  await older.delete("/v1/auth/me", { confirm: "DELETE" });
  await newer.delete("/v1/auth/me", { confirm: "DELETE" });
  expect((await reader.get("/v1/teams")).body.teams).toMatchObject([{ role: "team_admin", memberCount: 1 }]);
});

/** The database gives a space without a manager another one, and knows the managing roles by their names. */
test.each(ROLES.filter((role) => RIGHT_OF_ROLE[role] === "manage"))(
  "nobody else comes to manage a space that still has its %s",
  async (role) => {
    // A role that gains the right to manage gets a case of its own through the filter above. If
    // the database's list of names lacked it, the remaining member would be promoted here.
    const [owner, member, leaver] = await newUsers();
    const { members, teams } = people();
    const { id } = teams.add(owner.id, "Team");
    // Two are needed: one whose leaving sets off the check, and one who stays and could wrongly be
    // promoted.
    for (const user of [member, leaver]) members.add(id, user.id, "member");
    members.changeRole(owner.id, id, owner.id, role);
    members.remove(leaver.id, id, leaver.id);
    // The lengths must match too: exactly two are left, the manager with the role unchanged and
    // the member still a member.
    expect(members.of(id)).toMatchObject([{ role }, { role: "member" }]);
  },
);

test("nobody makes more groups, spaces and whiteboards than a list can show at once", async () => {
  // Two thousand things are made here, so they go into a cloud of their own that is closed
  // afterwards, even when the case fails.
  const cloud = startTestCloud();
  onTestFinished(cloud.close);
  const ada = await register(cloud, "ada@example.org");
  const cases = [
    [500, "/v1/social/groups", { name: "Geese", description: "" }],
    [500, "/v1/rooms/spaces", { name: "Farm" }],
    [1_000, "/v1/whiteboards", { title: "Plan" }],
  ] as const;
  for (const [most, path, body] of cases) {
    // Fills the account exactly to its limit. For groups that is 500 requests, and the 501st below
    // must be refused with a message that names the limit.
    for (let count = 0; count < most; count++) await ada.post(path, body);
    const { status, text } = await ada.post(path, body);
    expect([status, text]).toEqual([
      expect.toSatisfy((code) => code >= 400 && code < 500),
      expect.stringContaining("at most"),
    ]);
  }
});

test("in a space of the window, and on its whiteboards, only who manages it gets the members' addresses", async () => {
  const [owner, guest] = [await scene.newUser(), await scene.newUser()];
  const { space } = (await owner.post("/v1/people/CREATE_SPACE", { name: "Choir" })).body;
  // The guest is added to the space only. That the whiteboard lists the same two people below
  // shows that it takes its participants from its space.
  people().members.add(space.id, guest.id, "guest");
  const board = { title: "Songs", spaceId: space.id };
  const { whiteboard } = (await owner.post("/v1/people/CREATE_WHITEBOARD", board)).body;
  // The guest finds even their own address empty: what counts is the right of whoever reads, not
  // whose address it is.
  for (const [user, emails] of [
    [owner, [owner.email, guest.email]],
    [guest, ["", ""]],
  ] as const) {
    const { members } = (await user.post("/v1/people/GET_SPACE", { id: space.id })).body.space;
    const { participants } = (await user.post("/v1/people/GET_WHITEBOARD", { id: whiteboard.id })).body
      .whiteboard;
    for (const listed of [members, participants])
      expect(listed.map(({ email }: { email: string }) => email)).toEqual(emails);
  }
});
