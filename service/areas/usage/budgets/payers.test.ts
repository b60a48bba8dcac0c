/** Who pays for a call: the member or the team whose key it was made with, in every mode. */
import { expect, onTestFinished, test, vi } from "vitest";
import { PROJECT_HEADER } from "#common/api/gateway.ts";
import { sumBy } from "#common/figures.ts";
import { CHAT_MODES } from "#common/vocabulary.ts";
import { GEMINI, GPT } from "#node/vendors/testing/sampleModels.ts";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createEnvelopes } from "../../../services/budgets/budgetRules.ts";
import { createBudgets } from "../../../services/budgets/budgets.ts";
import { createDeparture } from "../../../services/departure.ts";
import { createNotifications } from "../../../services/notifications/notifications.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { setUpChatScene } from "../../chat/testing/chatScene.ts";
import { bookCall } from "../testing/calls.ts";

const scene = setUpChatScene();
/**
 * One pin for each payer: the first model runs on the member's own key, the second on the team's.
 * Tests that need the team to pay take PINS[1].
 */
const PINS = [`openai:${GPT}`, `google:${GEMINI}`];

/** A member with a key for OpenAI, of a team that has one for Google and a hard budget of $1. */
async function newMember() {
  const [owner, user] = [await scene.newUser(), await scene.newUser()];
  const teamId = (await owner.post("/v1/teams", { name: "Farm" })).body.team.id;
  scene.cloud.use(createAccountPeople).members.add(teamId, user.id, "member");
  await owner.post(`/v1/teams/${teamId}/keys/google`, { key: `${TEST_KEY}-team` });
  const projectId = (await owner.post(`/v1/teams/${teamId}/projects`, { name: "Pond" })).body.project.id;
  // The cap is small and blocks, so that a single booked dollar uses it up.
  scene.cloud
    .use(createEnvelopes)
    .put({ scope: "team", scope_id: teamId, period: "monthly", cap_usd: 1, on_breach: "hard-block" });
  // Adds up what has been counted against the envelopes listed for the owner in this team, so that
  // a test can compare it with the cost of the calls themselves.
  const sumOfTeam = () =>
    sumBy(
      scene.cloud.use(createEnvelopes).listFor({ accountId: owner.id, teamId }),
      scene.cloud.use(createBudgets).sumEnvelope,
    );
  return { ...user, owner, teamId, projectId, sumOfTeam };
}
type Member = Awaited<ReturnType<typeof newMember>>;

/**
 * Each way of asking gets the member and a pin. The chat modes are taken from their list, so a
 * mode added there is tested here too.
 */
const WAYS: Record<string, (user: Member, pin: string) => Promise<unknown>> = {
  ...Object.fromEntries(
    CHAT_MODES.map((mode) => [
      mode,
      (user: Member, model_pin: string) => user.ask({ mode, prompt_options: { model_pin } }),
    ]),
  ),
  "a second opinion": (user, model_pin) => user.ask({ prompt_options: { model_pin }, verify_level: "full" }),
  research: async (user, pin) => {
    await user.ask();
    return user.post("/v1/research", { prompt: "Go", models: [pin, null] });
  },
  "a debate of roles": async (user) => {
    // The pin is not used here, so both rounds of a test ask the same.
    await user.ask();
    return user.post("/v1/devezezaze/debate", { question: "Go" });
  },
};

test.each(Object.entries(WAYS))("%s: each call counts for whoever's key it used", async (way, ask) => {
  const user = await newMember();
  for (const pin of PINS) await ask(user, pin);
  const calls = user.listCalls();
  // Makes sure that a verifier was really called; otherwise this way would only test an ordinary
  // question.
  if (way === "a second opinion") expect(calls.map(({ role }) => role)).toContain("verifier");
  // Both vendors must have been asked, or the loop below would prove nothing about one of the two
  // payers.
  expect(new Set(calls.map(({ vendor }) => vendor))).toEqual(new Set(["openai", "google"]));
  const ofTeam = calls.filter(({ vendor }) => vendor === "google");
  for (const call of calls)
    expect(call, way).toMatchObject(
      call.vendor === "google"
        ? { key_source: "team", team_id: user.teamId }
        : { key_source: "own", team_id: null },
    );
  // The two sums may add the same costs in a different order, so they are compared to ten decimal
  // places and not exactly.
  expect(user.sumOfTeam()).toBeCloseTo(
    sumBy(ofTeam, ({ cost_usd }) => Number(cost_usd)),
    10,
  );

  // The team's budget is used up: whatever the mode, nobody spends more of it.
  bookCall(scene.cloud, user.owner.id, { teamId: user.teamId, keySource: "team", costUsd: 1 });
  // From here on only questions sent after the budget was used up are listed.
  scene.vendors.reset();
  for (const pin of PINS) await ask(user, pin);
  // Looks at what reached the vendor and not at the status, since a part on the member's own key
  // may still be answered.
  expect(scene.vendors.questions.filter(({ vendor }) => vendor === "google")).toEqual([]);
});

test("a team's budget that is used up refuses no question that its user's own key can pay, unless a model was picked", async () => {
  const user = await newMember();
  // Gives the status and then the vendors that were asked, so a list with the status alone means
  // that no question went out. The options passed in come last and can turn default_pin off.
  const ask = async (prompt_options: object) => {
    scene.vendors.reset();
    const { status } = await user.ask({
      prompt_options: { model_pin: PINS[1], default_pin: true, ...prompt_options },
    });
    return [status, ...scene.vendors.questions.map(({ vendor }) => vendor)];
  };
  expect(await ask({})).toEqual([200, "google"]);
  bookCall(scene.cloud, user.owner.id, { teamId: user.teamId, keySource: "team", costUsd: 1 });
  // A pin that is only the default gives way to a model that the member's own key can pay.
  expect(await ask({})).toEqual([200, "openai"]);
  // The same pin as a deliberate choice is not replaced by another model: the question is refused
  // before any vendor is asked.
  expect(await ask({ default_pin: false })).toEqual([402]);
});

test("whoever joins a second team keeps asking on the first one's key, but in the second one's projects", async () => {
  const [user, other] = [await newMember(), await newMember()];
  scene.cloud.use(createAccountPeople).members.add(other.teamId, user.id, "member");
  // The first question names no project and falls to the first team, the second one names a
  // project and falls to the team that has it.
  for (const project_id of [undefined, other.projectId])
    await user.ask({ prompt_options: { model_pin: PINS[1], project_id } });
  const listPayers = () => user.listCalls().map(({ team_id }) => team_id);
  expect(listPayers().sort()).toEqual([user.teamId, other.teamId].sort());

  // The window asks as a program does, and names its project.
  const body = { model: PINS[1], messages: [{ role: "user", content: "Hi" }] };
  await user.send("POST", "/v1/chat/completions", body, { [PROJECT_HEADER]: other.projectId });
  // One is the question in the project from above, the other is this one, which names the project
  // in a header.
  expect(listPayers().filter((id) => id === other.teamId)).toHaveLength(2);

  // A draft has its question's words.
  const place = { project_id: other.projectId, vendor: "google", endpoints: {} };
  await user.post("/v1/prompt/enhance", { ...place, text: "count geese", operation: "improve" });
  await user.post("/v1/primary/prepare", { ...place, prompt: "count geese", rephrase_mode: "full" });
  // The two drafts add one call each to the two from before.
  expect(listPayers().filter((id) => id === other.teamId)).toHaveLength(4);
});

test("whoever is in two teams reads which one's budget is used up, and that the other one's projects still answer", async () => {
  const [user, other] = [await newMember(), await newMember()];
  // Both teams are made with the name "Farm", so one is renamed to show that the message names the
  // right one.
  await user.owner.patch(`/v1/teams/${user.teamId}`, { name: "Lake" });
  scene.cloud.use(createAccountPeople).members.add(other.teamId, user.id, "member");
  // The dollar is booked by the member on the first team's key, which uses up that team's cap and
  // leaves the other's alone.
  bookCall(scene.cloud, user.id, { teamId: user.teamId, keySource: "team", costUsd: 1 });
  const ask = (project_id?: string) => user.ask({ prompt_options: { model_pin: PINS[1], project_id } });
  const refused = (await ask()).body.message;
  expect(refused).toContain("set for the team “Lake” has reached its limit");
  expect(refused).toContain("or in a project of another team, do not count towards it");
  const notices = scene.cloud.use(createNotifications).list(user.id, 10);
  expect(notices.map(({ body }) => body)).toContainEqual(
    expect.stringContaining("the team “Lake” stands at"),
  );
  expect((await ask(other.projectId)).status).toBe(200);
});

test("while several models answer, the team's budget holds long answers of the part on its key alone", async () => {
  const user = await newMember();
  const budgets = scene.cloud.use(createBudgets);
  // The spy records the calls and still lets the real reserve do its work, so the hold it reports
  // is one that check sees too.
  const reserve = vi.spyOn(budgets, "reserve");
  onTestFinished(() => reserve.mockRestore());
  const hasRoomFor = (expectedUsd: number) =>
    budgets.check({ accountId: user.id, teamId: user.teamId, expectedUsd }) === undefined;
  // The function inside the promise runs at once and replaces this empty one, so release is ready
  // before any question is asked.
  let release = () => {};
  const holdUntil = new Promise<void>((resolve) => {
    release = resolve;
  });
  scene.vendors.answerNext(...PINS.map(() => ({ text: "Geese.", holdUntil })));
  // Taken before the question is sent, so that its arrival cannot be missed.
  const asked = scene.vendors.nextQuestion();
  const answer = user.ask({
    mode: "compare",
    prompt_options: { model_pin: PINS[0], project_id: user.projectId },
  });
  await asked;
  // Read while both answers are still held back, when the reservation is made but nothing has been
  // booked.
  const held = reserve.mock.calls[0]?.[0] ?? [];
  expect(held.map(({ keySource }) => keySource).sort()).toEqual(["own", "team"]);
  const { longestUsd = 0, expectedUsd = 0 } = held.find(({ teamId }) => teamId === user.teamId) ?? {};
  expect(longestUsd).toBeGreaterThan(5 * expectedUsd);
  // With 0.20 held of the cap of 1, there would be room for 0.80: 1 - 0.95 * 0.20 = 0.81 is
  // refused and 1 - 1.05 * 0.20 = 0.79 passes. If the part on the member's own key were held as
  // well, the second would be refused too.
  expect([1 - 0.95 * longestUsd, 1 - 1.05 * longestUsd].map(hasRoomFor)).toEqual([false, true]);
  release();
  await answer;
  expect(user.listCalls().map(({ team_id }) => team_id)).toEqual(expect.arrayContaining([null, user.teamId]));
});

test("what a member asks on their own key in a team's project uses up and holds its budget for nobody else", async () => {
  const { id: memberId, owner, projectId, teamId } = await newMember();
  const cap = { scope: "project", scope_id: projectId, period: "monthly", cap_usd: 1 } as const;
  scene.cloud.use(createEnvelopes).put({ ...cap, on_breach: "hard-block" });
  const budgets = scene.cloud.use(createBudgets);
  // Tells for the member and the owner in turn whether two more cents on the team's key would be
  // allowed in the project.
  const listOpen = () =>
    [memberId, owner.id].map((accountId) => {
      const expense = { accountId, projectId, teamId, keySource: "team", expectedUsd: 0.02 } as const;
      return budgets.check(expense) === undefined;
    });
  // A whole dollar is held on the member's own key. It fills the project's cap for the member,
  // while the owner's view of the same cap stays empty.
  const release = budgets.reserve([{ accountId: memberId, projectId, keySource: "own", expectedUsd: 1 }]);
  expect(listOpen()).toEqual([false, true]);
  release();
  expect(listOpen()).toEqual([true, true]);
  // The same holds for money that is spent: another 0.02 would take the member above 1 dollar, but
  // not the owner.
  bookCall(scene.cloud, memberId, { projectId, costUsd: 1 });
  expect(listOpen()).toEqual([false, true]);
});

test("the team's lead and the administrator hear once of its budget, whoever's question crossed the line", async () => {
  const user = await newMember();
  const administrator = await scene.newUser();
  scene.cloud.db.prepare("UPDATE accounts SET is_admin = 1 WHERE id = ?").run(administrator.id);
  const cap = { scope: "team", scope_id: user.teamId, period: "monthly", cap_usd: 1 } as const;
  // Puts a cap for the same team and month again, now one that only warns, and names the
  // administrator as the one who set it.
  scene.cloud.use(createEnvelopes).put({ ...cap, on_breach: "warn" }, administrator.id);
  const spend = () => bookCall(scene.cloud, user.id, { teamId: user.teamId, keySource: "team", costUsd: 1 });
  // The first dollar reaches the cap, the second goes beyond it. The lists below must still hold a
  // single alert each.
  spend();
  spend();
  for (const { id } of [user.owner, administrator])
    expect(scene.cloud.use(createNotifications).list(id, 10, "budget_alert")).toMatchObject([
      {
        title: "Budget warning",
        body: expect.stringMatching(/for the team “Farm” stands at \$1\.00 of \$1\.00/),
      },
    ]);
  expect(scene.cloud.use(createNotifications).list(user.id, 10)).toHaveLength(1);
});

test("a key that somebody had entered for a team ends with their account, and the operator hears of it", async () => {
  const user = await newMember();
  // No key is sent along, so only the team's key can pay for the Google model.
  const askGoogle = () => user.ask({ endpoints: {}, prompt_options: { model_pin: PINS[1] } });
  expect((await askGoogle()).status).toBe(200);
  expect(await scene.cloud.use(createDeparture).remove(user.owner.email)).toContainEqual(
    expect.stringContaining('"Farm" has lost its key for Google'),
  );
  scene.vendors.reset();
  expect((await askGoogle()).status).not.toBe(200);
  // The refusal must come before anything is sent, so the key that was removed is not used once
  // more.
  expect(scene.vendors.questions).toEqual([]);
});
