/*
 * Checks how far accounts may use up the keys the operator pays for: alone, along with the people
 * they invited, and as readers in a team. Most tests write spending straight into the ledger with
 * bookCall, then send a question and read its status, 200 for answered or 402 for refused; others
 * ask the budget service itself, where undefined from check means allowed. The first account made
 * in the scene takes the operator's part and is not held back, so tests whose questions must meet
 * the limit leave it aside. What reserve holds counts until the function it returns is called.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createAccountRemoval } from "../../../services/accountRemoval.ts";
import { createAccounts } from "../../../services/accounts.ts";
import { createAssistant } from "../../../services/assistant/assistant.ts";
import { createInvitations } from "../../../services/auth/invitations.ts";
import { createEnvelopes } from "../../../services/budgets/budgetRules.ts";
import { createBudgets } from "../../../services/budgets/budgets.ts";
import { KEYS_BUDGET } from "../../../services/budgets/operatorsKeys.ts";
import { createByteRoom } from "../../../services/byteRoom.ts";
import { createDeparture } from "../../../services/departure.ts";
import { createMailbox } from "../../../services/mailbox.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { startTestCloud } from "../../../testing/testCloud.ts";
import { eventsOf, keysFor, setUpChatScene } from "../../chat/testing/chatScene.ts";
import { bookCall } from "../testing/calls.ts";

/**
 * The budget comes as text, like other settings of the environment. The amounts booked below are
 * chosen around these 50 dollars: 49.9 leaves ten cents, 45 stays under the limit, 50 uses it up.
 */
const scene = setUpChatScene({ CORVANE_VENDOR_KEY_OPENAI: TEST_KEY, [KEYS_BUDGET]: "50" });

test("what an account costs the operator is limited by itself, until an administrator gives it a budget", async () => {
  const [operator, user] = [await scene.newUser(), await scene.newUser()];
  const ask = (endpoints: object) => user.ask({ endpoints });
  // Sixty dollars that do not name the shared keys are more than the limit but do not count
  // towards it, so the next question is still answered.
  bookCall(scene.cloud, user.id, { costUsd: 60 });
  expect((await ask({})).status).toBe(200);
  bookCall(scene.cloud, user.id, { costUsd: 50, keySource: "shared" });
  // The s flag lets the dots match line breaks too, so the hint at a key of one's own may stand in
  // a later line than the limit.
  expect(await ask({})).toMatchObject({
    status: 402,
    body: {
      error: "budget_exceeded",
      message: expect.stringMatching(/limit of \$50\.00.* key of your own/s),
    },
  });
  expect((await ask(keysFor("openai"))).status).toBe(200);
  expect((await user.get("/v1/finops/budgets")).body.standings).toMatchObject([
    { quota: 50, set_by: "administrator" },
  ]);

  // The administrator's cap takes the place of the 50 dollars. At most 110 of the 200 have been
  // booked by now, so the question that was refused above is answered without a key of one's own.
  scene.cloud
    .use(createEnvelopes)
    .put({ scope: "user", scope_id: user.id, period: "monthly", cap_usd: 200, on_breach: "hard-block" });
  expect((await ask({})).status).toBe(200);

  // The same 50 dollars that stopped the user do not stop the first account.
  bookCall(scene.cloud, operator.id, { costUsd: 50, keySource: "shared" });
  expect((await operator.ask({ endpoints: {} })).status).toBe(200);
});

test("where the operator's budget is used up, a key of one's own answers in the chat, and also where a program leaves the choice", async () => {
  await scene.newUser();
  const user = await scene.newUser();
  const default_model = { vendor: "openai", model_id: "gpt-5.4" };
  // The preferred model belongs to OpenAI, for which only the operator's key is at hand. With that
  // budget used up, the answer has to come from another vendor than the preferred one.
  await user.post("/v1/account/preferences", { default_model });
  const { key } = (await user.post("/v1/api-keys", { label: "Tool" })).body;
  bookCall(scene.cloud, user.id, { costUsd: 50, keySource: "shared" });
  const chat = await user.ask({ endpoints: keysFor("google") });
  expect([chat.status, scene.lastQuestion().vendor]).toEqual([200, "google"]);
  // Forgets the question from the chat, so that the list below holds only what the program caused.
  scene.vendors.reset();
  const reply = await scene.cloud.request("http://127.0.0.1:4000/v1/chat/completions", {
    method: "POST",
    headers: { authorization: `Bearer ${key}` },
    body: JSON.stringify({ model: "corvane/auto", messages: [{ role: "user", content: "How many?" }] }),
  });
  expect([reply.status, scene.vendors.questions.map(({ vendor }) => vendor)]).toEqual([200, ["google"]]);
});

// Both runs have a limit of 50 dollars, once from the scene's setting and once from an envelope,
// and must therefore end alike.
test.each(["the usual budget", "an administrator's"])(
  "questions at once on the operator's keys wait for each other while long answers could pass %s",
  async (budget) => {
    await scene.newUser();
    const user = await scene.newUser();
    if (budget !== "the usual budget")
      scene.cloud
        .use(createEnvelopes)
        .put({ scope: "user", scope_id: user.id, period: "monthly", cap_usd: 50, on_breach: "hard-block" });
    bookCall(scene.cloud, user.id, { costUsd: 49.9, keySource: "shared" });
    scene.vendors.reset();
    const prompt_options = { model_pin: "openai:gpt-5.4" };
    const ask = () => user.ask({ endpoints: {}, prompt_options });
    const askAll = async () =>
      (await Promise.all([ask(), ask(), ask(), ask()])).map(({ status }) => status).sort();
    // With short answers all four fit into the ten cents that are left, so having to wait must not
    // turn into a refusal.
    expect(await askAll()).toEqual([200, 200, 200, 200]);
    // One answer of 30,000 tokens costs more than the ten cents. The first question gets through,
    // and the three that waited for it then find the budget used up. Which one is first does not
    // matter, as the statuses are sorted.
    for (let at = 0; at < 4; at++) scene.vendors.answerNext({ text: "At length", outputTokens: 30_000 });
    expect(await askAll()).toEqual([200, 402, 402, 402]);
  },
);

test("who waits in the chat for a budget that is then used up reads whole sentences", async () => {
  await scene.newUser();
  const user = await scene.newUser();
  bookCall(scene.cloud, user.id, { costUsd: 49.9, keySource: "shared" });
  for (let at = 0; at < 2; at++) scene.vendors.answerNext({ text: "At length", outputTokens: 30_000 });
  const body = { endpoints: {}, prompt_options: { model_pin: "openai:gpt-5.4" }, stream: true };
  const replies = await Promise.all([user.ask(body), user.ask(body)]);
  // Either of the two may be the one that is refused, so one match is enough. With a streamed
  // reply the refusal arrives as its last event, and the pattern wants a full stop after the
  // amount and another at the end.
  expect(replies.map((reply) => eventsOf(reply).at(-1))).toContainEqual({
    error: expect.stringMatching(/has reached its limit of \$50\.00\. .*\.$/),
  });
});

test("long questions that wait for a budget are let go where others need the room in the memory", async () => {
  await scene.newUser();
  const user = await scene.newUser();
  bookCall(scene.cloud, user.id, { costUsd: 49.9, keySource: "shared" });
  // Nothing is expected to be spent, but up to a dollar is held against the ten cents left. The
  // question below therefore has to wait, until the end of the test releases the hold.
  const expense = { accountId: user.id, keySource: "shared", expectedUsd: 0, longestUsd: 1 } as const;
  onTestFinished(scene.cloud.use(createBudgets).reserve([expense]));
  const assistant = scene.cloud.use(createAssistant);
  // The length is only claimed: half a billion bytes are counted for a prompt of one word.
  const question = { purpose: "chat", prompt: "Hello", conversationId: undefined, requestLength: 5e8 };
  // Kept as a promise and awaited further down. The question is refused only once somebody else
  // needs the room, so awaiting it here would never get there.
  const refused = expect(
    assistant.run(await assistant.plan({ ...question, accountId: user.id })),
  ).rejects.toThrow(/at once/);
  // Sets the clock ten seconds ahead, so that the question seems to have waited that long while
  // the test itself does not.
  const later = performance.now() + 10_000;
  onTestFinished(vi.spyOn(performance, "now").mockReturnValue(later).mockRestore);
  const leave = await scene.cloud.use(createByteRoom).enter("another", 1e8);
  await refused;
  leave();
});

test("whoever invites made-up people gets no more for it, and uses up nothing of their colleagues'", async () => {
  const { newUser } = scene;
  const [, host, colleague] = [await newUser(), await newUser(), await newUser()];
  const [guest, first, last] = [await newUser(), await newUser(), await newUser()];
  // Writes the inviter straight into the table, as these accounts were not made through an
  // invitation.
  const invite = scene.cloud.db.prepare("UPDATE accounts SET invited_by = ? WHERE id = ?");
  for (const { id } of [colleague, guest]) invite.run(host.id, id);
  for (const { id } of [first, last]) {
    invite.run(guest.id, id);
    bookCall(scene.cloud, id, { costUsd: 45, keySource: "shared" });
  }
  // Turns a refusal into the words that name the shared budget behind it. A refusal for another
  // reason gives undefined and fails the comparison.
  const ask = async (user: typeof host) => {
    const { status, text } = await user.ask({ endpoints: {} });
    return status === 402 ? /budget (of all|that you share)/.exec(text)?.[1] : status;
  };
  const askAll = () => Promise.all([host, colleague, last].map(ask));
  // The last one has spent 45 of 50 alone, but 90 together with the other person the guest
  // invited. The host and the colleague are not touched by these 90.
  expect(await askAll()).toEqual([200, 200, "that you share"]);
  // The removed guest's last question is still on its way.
  const expense = { accountId: guest.id, keySource: "shared", expectedUsd: 1 } as const;
  // Nobody releases this dollar, so it is still held while the guest's account is removed.
  scene.cloud.use(createBudgets).reserve([expense]);
  for (const { email } of [guest, first]) await scene.cloud.use(createDeparture).remove(email);
  // The 45 dollars of the removed account must go on counting. Without them the last one would
  // stand at 45 of 50 and be answered again.
  expect(await askAll()).toEqual([200, 200, "that you share"]);

  // Adds 200 dollars to the 90 below the host. That is too much for all whom the host invited,
  // which the colleague now feels, while the host still gets an answer.
  for (const { id } of [await newUser(), await newUser(), await newUser(), await newUser()]) {
    invite.run(host.id, id);
    bookCall(scene.cloud, id, { costUsd: 50, keySource: "shared" });
  }
  expect(await askAll()).toEqual([200, "of all", "that you share"]);
  await scene.cloud.use(createDeparture).remove(host.email);
  expect(await ask(last)).toBe("that you share");
});

test("what is held for one guest's long debate holds up nobody who was invited with them", async () => {
  const { newUser } = scene;
  const [, host, guest, colleague] = [await newUser(), await newUser(), await newUser(), await newUser()];
  const invite = scene.cloud.db.prepare("UPDATE accounts SET invited_by = ? WHERE id = ?");
  for (const { id } of [guest, colleague]) invite.run(host.id, id);
  const { check, reserve } = scene.cloud.use(createBudgets);
  const expense = { keySource: "shared", expectedUsd: 1 } as const;
  // Up to 300 dollars are held for the guest, though nothing is spent. The guest's refusal is
  // therefore one for now, and the colleague's check must not see the hold at all.
  onTestFinished(reserve([{ ...expense, accountId: guest.id, longestUsd: 300 }]));
  expect(check({ ...expense, accountId: guest.id })).toMatchObject({ isForNow: true });
  expect(check({ ...expense, accountId: colleague.id })).toBeUndefined();
});

test("nobody falls into the budget of a guest who invites them too, beside the operator's yes or another's link", async () => {
  const { cloud, newUser } = scene;
  const [guest, friend, email] = [await newUser(), await newUser(), "newcomer@example.org"];
  for (const inviter of [guest, friend]) {
    const { team } = (await inviter.post("/v1/teams", { name: "Geese" })).body;
    await inviter.post(`/v1/teams/${team.id}/invites`, { email, role: "member" });
  }
  const { findInviter, letRegister } = cloud.use(createInvitations);
  // Without a link, the guest counts as the inviter, who was the first to invite this address.
  expect(findInviter(email)).toBe(guest.id);
  // Takes the last part of the path from each mail to the newcomer; mails to others give an empty
  // list and drop out.
  const links = cloud
    .use(createMailbox)
    .list()
    .flatMap(({ to, path }) => (to === email ? path?.split("/").at(-1) : []));
  expect(links.map((link) => findInviter(email, link)).sort()).toEqual([guest.id, friend.id].sort());
  // Once the operator has let the address register, no inviter is found any more, so the newcomer
  // shares nobody's budget.
  letRegister(email);
  expect(findInviter(email)).toBeUndefined();
});

test("a removal that was interrupted and goes on counts once what its account had spent", async () => {
  const [, host, guest] = [await scene.newUser(), await scene.newUser(), await scene.newUser()];
  scene.cloud.db.prepare("UPDATE accounts SET invited_by = ? WHERE id = ?").run(host.id, guest.id);
  bookCall(scene.cloud, guest.id, { costUsd: 130, keySource: "shared" });
  const removal = scene.cloud.use(createAccountRemoval);
  let isInterrupted = true;
  // Throws during the first attempt and lets the second one through, as if the service had ended
  // halfway.
  removal.onRemoval(() => {
    if (isInterrupted) throw new Error("The service ends.");
  });
  await expect(removal.removeAccount(guest.id)).rejects.toThrow();
  isInterrupted = false;
  await removal.removeAccount(guest.id);
  // Counted with each attempt, the 130 dollars would have become 260 among those whom the host
  // invited.
  expect((await host.ask({ endpoints: {} })).status).toBe(200);
});

test("where strangers are let in, somebody who only reads in a team costs its keys no more than a guest may", async () => {
  const cloud = startTestCloud({ webOrigin: "https://corvane.example.org" });
  onTestFinished(() => cloud.close());
  const accounts = cloud.use(createAccounts);
  const [lead, member, external] = ["lead", "member", "external"].map(
    (name) => accounts.create({ email: `${name}@example.org` }).id,
  ) as [string, string, string];
  const { members, teams } = cloud.use(createAccountPeople);
  const { id: teamId } = teams.add(lead, "Farm");
  members.add(teamId, member, "member");
  members.add(teamId, external, "guest");
  // Books the amount for each of the two on the team's key, then checks whether a further ten
  // cents would be allowed. An amount of zero leaves the sums as they were.
  const mayAskAfter = (costUsd: number) =>
    [member, external].map((accountId) => {
      bookCall(cloud, accountId, { costUsd, keySource: "team", teamId });
      const expense = { accountId, teamId, keySource: "team", expectedUsd: 0.1 } as const;
      return cloud.use(createBudgets).check(expense) === undefined;
    });
  expect(mayAskAfter(4)).toEqual([true, true]);
  const { put } = cloud.use(createEnvelopes);
  const budget = { scope: "team", scope_id: teamId, period: "monthly", cap_usd: 20 } as const;
  // The team stands at 8 of 20 dollars, so the member may go on. The guest's own 4 dollars are
  // already too much beside this cap.
  put({ ...budget, on_breach: "hard-block" });
  expect(mayAskAfter(0), "with a budget for the whole team").toEqual([true, false]);
  put({ ...budget, on_breach: "warn" });
  expect(mayAskAfter(0)).toEqual([true, true]);
  // Both have now spent 10 dollars. The cap only warns, so the member passes, but the guest has
  // reached a limit that holds without a hard budget.
  expect(mayAskAfter(6)).toEqual([true, false]);
});

test("however many only read in a team, they leave its members half of the team's budget", async () => {
  const cloud = startTestCloud({ webOrigin: "https://corvane.example.org" });
  onTestFinished(() => cloud.close());
  const { members, teams } = cloud.use(createAccountPeople);
  const addAccount = (name: string) => cloud.use(createAccounts).create({ email: `${name}@example.org` }).id;
  const lead = addAccount("lead");
  const { id: teamId } = teams.add(lead, "Farm");
  const budget = { scope: "team", scope_id: teamId, period: "monthly", cap_usd: 40 } as const;
  cloud.use(createEnvelopes).put({ ...budget, on_breach: "hard-block" });
  // Books the 4 dollars only if the check allowed them, so refused attempts add nothing to the
  // team's sum.
  const spend = (accountId: string) => {
    const call = { accountId, teamId, keySource: "team" } as const;
    const isAllowed = cloud.use(createBudgets).check({ ...call, expectedUsd: 4 }) === undefined;
    if (isAllowed) bookCall(cloud, accountId, { ...call, costUsd: 4 });
    return isAllowed;
  };
  spend(lead);
  const asked = Array.from({ length: 8 }, (_, at) => {
    const id = addAccount(`guest-${at}`);
    members.add(teamId, id, at % 2 ? "guest" : "viewer");
    return spend(id);
  });
  // Five times 4 dollars make 20, half of the cap of 40. The cap alone would have let all eight
  // through, as 32 and the lead's 4 make 36.
  expect(asked.filter(Boolean)).toHaveLength(5);
  expect(spend(lead)).toBe(true);
});
