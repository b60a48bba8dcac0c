import { expect, test } from "vitest";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createAccountRemoval } from "../../../services/accountRemoval.ts";
import { createEnvelopes } from "../../../services/budgets/budgetRules.ts";
import { createBudgets } from "../../../services/budgets/budgets.ts";
import { KEYS_BUDGET } from "../../../services/budgets/operatorsKeys.ts";
import { createDeparture } from "../../../services/departure.ts";
import { keysFor, setUpChatScene } from "../../chat/testing/chatScene.ts";
import { bookCall } from "../testing/calls.ts";

const scene = setUpChatScene({ CORVANE_VENDOR_KEY_OPENAI: TEST_KEY, [KEYS_BUDGET]: "50" });

test("what an account costs the operator is limited by itself, until an administrator gives it a budget", async () => {
  const [operator, user] = [await scene.newUser(), await scene.newUser()];
  const ask = (endpoints: object) => user.ask({ endpoints });
  bookCall(scene.cloud, user.id, { costUsd: 60 });
  expect((await ask({})).status).toBe(200);
  bookCall(scene.cloud, user.id, { costUsd: 50, keySource: "shared" });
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

  scene.cloud
    .use(createEnvelopes)
    .put({ scope: "user", scope_id: user.id, period: "monthly", cap_usd: 200, on_breach: "hard-block" });
  expect((await ask({})).status).toBe(200);

  bookCall(scene.cloud, operator.id, { costUsd: 50, keySource: "shared" });
  expect((await operator.ask({ endpoints: {} })).status).toBe(200);
});

test("whoever invites made-up people gets no more for it, also once those are gone", async () => {
  const [, host, ...guests] = await Promise.all(Array.from({ length: 8 }, () => scene.newUser()));
  const invite = scene.cloud.db.prepare("UPDATE accounts SET invited_by = ? WHERE id = ?");
  let inviter = host;
  for (const guest of guests) {
    invite.run(inviter?.id, guest.id);
    inviter = guest;
  }
  const [first, ...others] = guests;
  const last = others.pop();
  for (const { id } of others) bookCall(scene.cloud, id, { costUsd: 45, keySource: "shared" });
  expect((await last?.ask({ endpoints: {} }))?.status).toBe(200);
  bookCall(scene.cloud, first?.id ?? "", { costUsd: 80, keySource: "shared" });
  const refused = { status: 402, text: expect.stringContaining("all who were invited with you") };
  expect(await last?.ask({ endpoints: {} })).toMatchObject(refused);
  // The removed host's last question is still on its way.
  const expense = { accountId: host?.id ?? "", keySource: "shared", expectedUsd: 1 } as const;
  scene.cloud.use(createBudgets).reserve([expense]);
  for (const gone of [others.at(-1), host]) await scene.cloud.use(createDeparture).remove(gone?.email ?? "");
  expect(await last?.ask({ endpoints: {} })).toMatchObject(refused);
});

test("a removal that was interrupted and goes on counts once what its account had spent", async () => {
  const [, host, guest] = [await scene.newUser(), await scene.newUser(), await scene.newUser()];
  scene.cloud.db.prepare("UPDATE accounts SET invited_by = ? WHERE id = ?").run(host.id, guest.id);
  bookCall(scene.cloud, guest.id, { costUsd: 130, keySource: "shared" });
  const removal = scene.cloud.use(createAccountRemoval);
  let isInterrupted = true;
  removal.onRemoval(() => {
    if (isInterrupted) throw new Error("The service ends.");
  });
  await expect(removal.removeAccount(guest.id)).rejects.toThrow();
  isInterrupted = false;
  await removal.removeAccount(guest.id);
  expect((await host.ask({ endpoints: {} })).status).toBe(200);
});
