/** What a member promotes to a team reaches answers in the team's projects and rooms, and nothing else does. */
import { expect, onTestFinished, test, vi } from "vitest";
import { setUpChatScene } from "../../areas/chat/testing/chatScene.ts";
import { uploadConversation } from "../../areas/history/testing/conversations.ts";
import { createConversations } from "../conversations/conversations.ts";
import { createAccountPeople } from "../people.ts";
import { createProjects } from "../projects.ts";
import { createRecall } from "../recall/recall.ts";

/**
 * Each test lets one member upload and promote a conversation, has another ask about it in a
 * team's project, and then searches the raw text of the scene's last question for telltale words.
 * The scene is shared, but every test creates its own users and team, so conversation ids such as
 * "shared" can recur. Order matters throughout: a conversation is uploaded before it is promoted,
 * and the raw text must be read before anyone asks again.
 */
const scene = setUpChatScene();

test("a promoted conversation informs the team's projects until it is private again or its owner leaves, but no team that they join later", async () => {
  const [ada, ben] = [await scene.newUser(), await scene.newUser()];
  const { team } = (await ada.post("/v1/people/CREATE_TEAM", { name: "Harbour" })).body;
  const { members } = scene.cloud.use(createAccountPeople);
  members.add(team.id, ben.id, "member");
  const project = scene.cloud.use(createProjects).add({ teamId: team.id }, { title: "Quay" });
  // Every chat of the web app lies in a project.
  const { id: projectId } = (await ben.post("/v1/projects", { title: "My Project" })).body.project;
  // Both conversations match the question equally well, with the same title and nearly the same
  // answer, so only the promotion of "shared" can tell them apart. "own" is never promoted, and
  // its "40,000" must not turn up in any result.
  for (const [id, depth] of [
    ["shared", "Dredging reached 9 metres"],
    ["own", "Dredging costs 40,000 crowns"],
  ] as const) {
    const answer = `${depth} at the old quay.`;
    await uploadConversation(ben, { id, title: "Dredging the harbour", answer, projectId });
  }
  const promote = (scope: string) => ben.post("/v1/context/promote", { conversation_id: "shared", scope });
  // Asks as Ada, never as the author, and returns those of the three phrases that reached the
  // question, in the order of this list and not by score.
  const told = async (project_id = project.id) => {
    const prompt = "What about dredging the harbour at the old quay?";
    await ada.ask({ prompt, prompt_options: { project_id } });
    return ["9 metres", "40,000", "in July"].filter((words) => scene.lastQuestion().raw.includes(words));
  };

  expect(await told()).toEqual([]);
  await promote("team");
  expect(await told()).toEqual(["9 metres"]);
  // Otherwise its "tomorrow" would be the asker's.
  expect(scene.lastQuestion().raw).toMatch(/Said on: \d{4}-\d\d-\d\d/);
  // Nor is its "my flight" theirs.
  expect(scene.lastQuestion().raw).toContain("Said by: another member");
  expect(await told((await ada.post("/v1/projects", { title: "Mine" })).body.project.id)).toEqual([]);
  await promote("private");
  expect(await told()).toEqual([]);
  await promote("team");
  const stranger = (await ada.post("/v1/people/CREATE_TEAM", { name: "Lure" })).body.team;
  // A promotion counts where promoted_at >= joined_at. Without this second, joining could bear the
  // same time as the promotion, and the equal values would let "shared" into the new team.
  scene.cloud.clock.now += 1_000;
  members.add(stranger.id, ben.id, "member");
  const lure = scene.cloud.use(createProjects).add({ teamId: stranger.id }, { title: "Lure" });
  expect(await told(lure.id)).toEqual([]);
  expect(await told()).toEqual(["9 metres"]);
  // What was asked in another team's project stays with that team.
  const july = { id: "july", title: "Dredging the harbour", answer: "It ends at the old quay in July." };
  // It is promoted after Ben joined both teams, so the dates would admit it to either. Only the
  // team of the project it lies in decides here.
  await uploadConversation(ben, { ...july, projectId: lure.id });
  await ben.post("/v1/context/promote", { conversation_id: july.id, scope: "team" });
  expect(await told(lure.id)).toEqual(["in July"]);
  expect(await told()).toEqual(["9 metres"]);
  // A conversation without a project may be promoted to any team of its author, so the end of this
  // project must not turn "july" into one of those.
  await scene.cloud.use(createProjects).remove(lure);
  expect(await told()).toEqual(["9 metres"]);
  // An external could put words into the team's answers otherwise.
  for (const [role, heard] of [
    ["guest", []],
    ["viewer", []],
    ["member", ["9 metres"]],
  ] as const) {
    // The promotion itself stays untouched while the role changes, so "member" brings the passage
    // back. That case comes last because the removal below must start from a passage that is
    // heard.
    members.changeRole(ada.id, team.id, ben.id, role);
    expect(await told(), role).toEqual(heard);
  }
  members.remove(ada.id, team.id, ben.id);
  expect(await told()).toEqual([]);
});

test("whoever leaves the team while a question is being answered leaves nothing of their own in it", async () => {
  const [ada, ben, cleo] = [await scene.newUser(), await scene.newUser(), await scene.newUser()];
  const { team } = (await ada.post("/v1/people/CREATE_TEAM", { name: "Harbour" })).body;
  const { members } = scene.cloud.use(createAccountPeople);
  for (const { id } of [cleo, ben]) members.add(team.id, id, "member");
  const project = scene.cloud.use(createProjects).add({ teamId: team.id }, { title: "Quay" });
  const title = "Dredging the harbour";
  for (const author of [cleo, ben]) {
    await uploadConversation(author, { id: "shared", title, answer: "It begins in May." });
    await author.post("/v1/context/promote", { conversation_id: "shared", scope: "team" });
  }
  await uploadConversation(ben, { id: "own", title, answer: "It costs me my job." });
  const recall = scene.cloud.use(createRecall);
  // Taken before the spy replaces it: calling recall.choose inside the mock would call the mock
  // again without end.
  const { choose } = recall;
  vi.spyOn(recall, "choose").mockImplementation((request) => {
    // Ben leaves after the authors were listed, but before his own conversations are searched. The
    // list of what he keeps private is joined to his membership and is then empty, so "own" can be
    // chosen, and only the last look at what is promoted drops it.
    if (request.accountId === cleo.id) members.remove(ben.id, team.id, ben.id);
    return choose(request);
  });
  onTestFinished(() => void vi.restoreAllMocks());
  await ada.ask({ prompt: "What about dredging the harbour?", prompt_options: { project_id: project.id } });
  // Cleo's passage shows that the team's conversations were searched at all. Otherwise the next
  // expectation would hold for an empty result, too.
  expect(scene.lastQuestion().raw).toContain("in May");
  expect(scene.lastQuestion().raw).not.toContain("my job");
});

test("what was said behind end-to-end encryption reaches no team when it ends, also in a conversation promoted before", async () => {
  const [ada, ben] = [await scene.newUser(), await scene.newUser()];
  const { team } = (await ada.post("/v1/people/CREATE_TEAM", { name: "Harbour" })).body;
  scene.cloud.use(createAccountPeople).members.add(team.id, ben.id, "member");
  const project = scene.cloud.use(createProjects).add({ teamId: team.id }, { title: "Quay" });
  await uploadConversation(ben, { id: "quay", title: "Dredging", answer: "Dredging starts in May." });
  await ben.post("/v1/context/promote", { conversation_id: "quay", scope: "team" });
  const conversations = scene.cloud.use(createConversations);
  conversations.replaceBlob(ben.id, "quay", { blob: "sealed", encrypted: true });
  const said = ["When does the dredging end?", "The dredging ends when you resign."];
  const messages = said.map((content, at) => ({ role: at === 0 ? "user" : "assistant", content }));
  const blob = JSON.stringify({ title: "Dredging", messages });
  // The conversation is readable again from here on, so the encrypted flag no longer keeps it out.
  // Its scope must have gone back to private.
  conversations.replaceBlob(ben.id, "quay", { blob, encrypted: false });
  await ada.ask({ prompt: "When does the dredging end?", prompt_options: { project_id: project.id } });
  expect(scene.lastQuestion().raw).not.toContain("resign");
  expect((await ben.get("/v1/context/promotable")).body.conversations).toMatchObject([{ scope: "private" }]);
});

test("a promoted conversation brings no password that only another part of it names", async () => {
  const [ada, ben] = [await scene.newUser(), await scene.newUser()];
  const { team } = (await ada.post("/v1/people/CREATE_TEAM", { name: "Harbour" })).body;
  scene.cloud.use(createAccountPeople).members.add(team.id, ben.id, "member");
  const project = scene.cloud.use(createProjects).add({ teamId: team.id }, { title: "Quay" });
  // The answer about geese has 35 × 100 = 3,500 characters, more than the 2,400 that are asked for
  // per author. So the passage about the pump can't also hold the turn that calls x7-Qq81kz a
  // password.
  const messages = [
    ["My password is x7-Qq81kz", "I will not repeat it."],
    ["How do geese sleep?", "On one leg, and with one eye open. ".repeat(100)],
    ["How is the dredging pump started?", "For the dredging pump, x7-Qq81kz goes into the upper field."],
  ].flatMap(([question, answer]) => [
    { role: "user", content: question },
    { role: "assistant", content: answer },
  ]);
  await uploadConversation(ben, { id: "pump", record: { messages } });
  await ben.post("/v1/context/promote", { conversation_id: "pump", scope: "team" });
  await ada.ask({ prompt: "How is the dredging pump started?", prompt_options: { project_id: project.id } });
  // The passage must still arrive, with only the password taken out: leaving out the whole passage
  // would satisfy the next line alone.
  expect(scene.lastQuestion().raw).toContain("upper field");
  expect(scene.lastQuestion().raw).not.toContain("x7-Qq81kz");
});
