/** The Telegram bot against a server of the bot's API on this computer. */
import { expect, onTestFinished, test } from "vitest";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { createNotifications } from "../../../services/notifications/notifications.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { register, startTestCloud } from "../../../testing/testCloud.ts";
import { uploadConversation } from "../../history/testing/conversations.ts";
import { MESSAGE, startTelegram, TELEGRAM_TOKEN } from "./testing/telegram.ts";

test("a linked chat keeps notes, gets answers and notices, and nobody else's chat does", async () => {
  const telegram = await startTelegram();
  onTestFinished(() => void telegram.stop());
  const vendors = await startTestVendors();
  const logged: string[] = [];
  const cloud = startTestCloud({
    vendorOrigins: vendors.origins,
    telegramOrigin: telegram.origin,
    env: { CORVANE_TELEGRAM_TOKEN: TELEGRAM_TOKEN, CORVANE_VENDOR_KEY_MISTRAL: TEST_KEY },
    // Kept for the last check of the test, that the bot's token appears in no line of the log.
    log: (line) => logged.push(line),
  });
  // The cloud closes before the vendors it asks, so it does not lose them while it still runs.
  onTestFinished(async () => {
    await cloud.close();
    await vendors.stop();
  });
  const ada = await register(cloud, "ada@example.org");
  // The bot starts in the background after startTestCloud has returned. Its menu reaching the
  // server is the sign that it has come up.
  await expect.poll(() => telegram.menu).toEqual(["remember", "ask"]);

  const scopes = ["notifications", "capture", "ask"];
  const ask = () =>
    ada.post("/v1/account/notification-channels/telegram/link", { scopes, consent_version: "1" });
  // Asks until a link is issued, then once more for the token that is used from here on.
  await expect.poll(async () => (await ask()).status).toBe(200);
  const { token, link } = (await ask()).body;
  expect(link).toBe(`https://t.me/my_notes_bot?start=${token}`);
  expect(await telegram.say("/remember The key is under the mat")).toMatch(/^Connect this chat first/);
  // A group would show the account to all its members.
  telegram.push({
    message: { message_id: 1, date: 0, chat: { id: -5, type: "group" }, text: `/start ${token}` },
  });
  // The group's attempt has not used up the token, so the private chat can still connect with it.
  // After that it is spent, and a second private chat is turned away.
  expect(await telegram.say(`/start ${token}`)).toMatch(/is connected to .* ada@example.org/);
  expect(await telegram.say(`/start ${token}`, { id: 43, type: "private" })).toMatch(/not valid any more/);

  // A command that names the bot has to work like the bare one.
  expect(await telegram.say("/remember@my_notes_bot The key is under the mat")).toMatch(/^Saved/);
  expect((await ada.get("/v1/auth/export")).text).toContain("The key is under the mat");
  const { id: projectId } = (await ada.post("/v1/projects", { title: "House" })).body.project;
  // The bot answers from the active project, so the conversation uploaded next has to lie in this
  // one to be found.
  await ada.post(`/v1/projects/${projectId}/activate`);
  await uploadConversation(ada, {
    id: "key",
    title: "Where is the key?",
    answer: "Behind a brick.",
    projectId,
  });
  vendors.answerNext("Under the mat.");
  expect(await telegram.say("/ask Where is the key?")).toBe("Under the mat.");
  // The word stands only in the uploaded conversation, so finding it in the raw request shows that
  // history was sent along.
  expect(vendors.questions.at(-1)?.raw, "from a chat of the active project").toContain("brick");
  const switchContext = (injectContext: boolean) =>
    ada.post("/v1/account/preferences", { prompt_defaults: { injectContext } });
  // The setting belongs to the account and not to the bot, yet it must keep both the history and
  // the saved note out of what the bot sends.
  await switchContext(false);
  vendors.answerNext("I can't know.");
  expect(await telegram.say("/ask Where is the key?")).toBe("I can't know.");
  expect(vendors.questions.at(-1)?.raw, "switched off for every prompt").not.toMatch(/brick|under the mat/);
  await switchContext(true);
  await telegram.say("/remember Mara's address is mara@example.org");
  // The vendor sees a placeholder instead of the address and answers with it; the bot puts the
  // address back before the chat gets the text.
  vendors.answerNext("It is [EMAIL_ADDRESS_1].");
  expect(await telegram.say("/ask What is Mara's address?")).toBe("It is mara@example.org.");
  expect(vendors.questions.at(-1)?.raw).not.toContain("mara@example.org");
  // Here the user types the address, and it has to be replaced in the question too. No answer is
  // prepared, since only the request matters.
  await telegram.say("/ask Whose address is mara@example.org?");
  expect(vendors.questions.at(-1)?.raw, "by the same name as in the memory").not.toContain("mara@");
  // Everybody's messages come in one line.
  let finish = () => {};
  // Keeps the vendor's answer open until finish is called. A promise runs its function at once, so
  // finish is the real resolver by then.
  const holdUntil = new Promise<void>((resolve) => {
    finish = resolve;
  });
  vendors.answerNext({ text: "In the attic.", holdUntil });
  telegram.push({ message: { ...MESSAGE, text: "/ask Where is the lamp?" } });
  // Sent after the question that still waits for its answer, and answered first: a slow answer
  // must not hold up later messages.
  expect(await telegram.say("/remember The lamp is old")).toMatch(/^Saved/);
  // The server refuses the next sending and asks for a pause of 0.01 seconds, so the answer
  // arrives only if the bot waits and tries again.
  telegram.refuseNext({ error_code: 429, parameters: { retry_after: 0.01 } });
  finish();
  await expect.poll(() => telegram.sent.at(-1)?.text).toBe("In the attic.");

  // Telegram is the only channel for both kinds, so the app's list has to stay empty as long as
  // the chat can be reached.
  const [agent_approval, invitation] = [{ channels: ["telegram"] }, { channels: ["telegram"] }];
  await ada.patch("/v1/account/notification-prefs", { event_overrides: { agent_approval, invitation } });
  const notify = () =>
    cloud
      .use(createNotifications)
      .notify(ada.id, { kind: "agent_approval", title: "An agent waits", body: "" });
  notify();
  await expect.poll(() => telegram.sent.at(-1)?.text).toBe("An agent waits");
  expect(cloud.use(createNotifications).list(ada.id, 10)).toEqual([]);

  const eve = await register(cloud, "eve@example.org");
  const { team } = (await eve.post("/v1/teams", { name: "Farm" })).body;
  // The team requires history to be saved, and Ada becomes its member on the next line. From then
  // on her questions to the bot have to turn up among her conversations.
  await eve.put(`/v1/teams/${team.id}/locked-fields`, { save_history: true });
  cloud.use(createAccountPeople).members.add(team.id, ada.id, "member");
  vendors.answerNext("On the hook.");
  expect(await telegram.say("/ask Where is the spade?")).toBe("On the hook.");
  const { hits } = (await ada.get(`/v1/sync/search?tesk_project_id=${projectId}`)).body;
  expect(hits, "what a team requires to be saved").toContainEqual(
    expect.objectContaining({ title: "Where is the spade?", tool: "Telegram" }),
  );
  // Eve's token, used in Ada's chat, must not move that chat to Eve's account, or Ada's later
  // notes would end up there.
  const lure = await eve.post("/v1/account/notification-channels/telegram/link", {
    scopes,
    consent_version: "1",
  });
  expect(await telegram.say(`/start ${lure.body.token}`)).toMatch(/belongs to another Corvane account/);
  // The bot speaks for the service, so a stranger's words bring no address of their own.
  const { space } = (
    await eve.post("/v1/rooms/spaces", { name: "Locked? Open https://evil.example", type: "team" })
  ).body;
  await eve.post(`/v1/rooms/spaces/${space.id}/invites`, { email: ada.email, role: "member" });
  // The name of the space keeps its words, but the address in it comes out as "…".
  await expect
    .poll(() => telegram.sent.at(-1)?.text)
    .toMatch(/^eve@example.org invites you to Locked\? Open … on Corvane/);

  // Whoever blocks the bot is told in the app, from this notice on.
  telegram.block();
  // The first notice after the block fails on its way to the chat and turns up in the app a little
  // later, hence the poll. The failure also removes the link.
  const shown = () => cloud.use(createNotifications).list(ada.id, 10).length;
  notify();
  await expect.poll(shown).toBe(1);
  expect((await ada.get("/v1/account/notification-channels")).body.channels).toEqual({});
  notify();
  // No poll is needed this time: without a link the notice goes straight to the app.
  expect(shown()).toBe(2);
  expect(logged.join()).not.toContain(TELEGRAM_TOKEN);
});

test("a notice reaches the chat while the bot still starts, and a file gets an answer", async () => {
  const telegram = await startTelegram();
  onTestFinished(() => void telegram.stop());
  const cloud = startTestCloud({
    telegramOrigin: telegram.origin,
    env: { CORVANE_TELEGRAM_TOKEN: TELEGRAM_TOKEN },
  });
  onTestFinished(() => cloud.close());
  const ada = await register(cloud, "ada@example.org");
  // Written directly into the table, because a link made through the bot would need it to be
  // running already. The empty list of scopes does not keep the budget alert from the chat.
  cloud.db.prepare("INSERT INTO telegram_links VALUES (?, ?, '[]')").run(ada.id, MESSAGE.chat.id);
  cloud
    .use(createNotifications)
    .notify(ada.id, { kind: "budget_alert", title: "Budget limit reached", body: "" });
  await expect.poll(() => telegram.sent.at(-1)?.text).toBe("Budget limit reached");

  // A voice message has no text to act on. The sender must be told that it was not kept instead of
  // hearing nothing.
  telegram.push({ message: { ...MESSAGE, voice: { file_id: "1", file_unique_id: "1", duration: 3 } } });
  await expect.poll(() => telegram.sent.at(-1)?.text).toMatch(/nothing of this was kept/);
});

test("a notice that Telegram refuses after its account was deleted does not end the service", async () => {
  const logged: string[] = [];
  const cloud = startTestCloud({ log: (line) => logged.push(line) });
  onTestFinished(() => cloud.close());
  const ada = await register(cloud, "ada@example.org");
  // A link without the usual exchange of a token, as this cloud is started without one for the
  // bot.
  cloud.db.prepare("INSERT INTO telegram_links VALUES (?, 42, '[]')").run(ada.id);
  const prefs = { event_overrides: { agent_approval: { channels: ["telegram"] } } };
  await ada.patch("/v1/account/notification-prefs", prefs);
  cloud
    .use(createNotifications)
    .notify(ada.id, { kind: "agent_approval", title: "An agent waits", body: "" });
  // Nothing is awaited since the notice was raised, so its sending is still open when the account
  // goes. Falling back to the app then fails as well, and that has to end as a line in the log
  // instead of an unhandled error.
  cloud.db.prepare("DELETE FROM accounts WHERE id = ?").run(ada.id);
  await expect.poll(() => logged.at(-1)).toMatch(/^A notice was not stored/);
});
