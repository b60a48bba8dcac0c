/*
 * Opens the notification stream over HTTP and checks both what arrives on it and what it keeps
 * going while open. The first test reads the whole stream after a logout; the second counts calls
 * to a fake sentence model under a fake interval timer.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createNotifications } from "../../services/notifications/notifications.ts";
import { createRecall } from "../../services/recall/recall.ts";
import { register, startTestCloud, WEB } from "../../testing/testCloud.ts";

test("a notice reaches its account's open stream once, counts until it is read, and ends with the session", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const [ada, ben] = [await register(cloud, "ada@example.org"), await register(cloud, "ben@example.org")];
  const stream = await cloud.request(`${WEB}/v1/notifications/stream`, {
    headers: { cookie: ada.cookieHeader() },
  });
  const notify = (accountId: string, title: string) =>
    cloud
      .use(createNotifications)
      .notify(accountId, { kind: "budget_alert", title, body: "", onceKey: title });

  // The title is also the `onceKey`, so the second "first" adds nothing and two notices remain.
  for (const title of ["first", "first", "second"]) notify(ada.id, title);
  notify(ben.id, "another's");
  const { notifications } = (await ada.get("/v1/notifications")).body;
  expect(notifications).toMatchObject([{ title: "second", read: false }, { title: "first" }]);
  await ada.patch("/v1/notifications/read", { ids: [notifications[0].id] });
  expect((await ada.get("/v1/notifications/unread-count")).body).toEqual({ count: 1 });

  await ada.post("/v1/auth/logout");
  notify(ada.id, "too late");
  // `text()` resolves only when the stream has ended, so getting past this line already shows that
  // the logout closed it.
  const titles = [...(await stream.text()).matchAll(/^data: (.*)\n\n/gm)].map(
    ([, json = ""]) => JSON.parse(json).title,
  );
  expect(titles).toEqual(["first", "second"]);
});

test("what the next question needs stays loaded while a page is open", async () => {
  const embed = vi.fn(async () => undefined);
  const cloud = startTestCloud({ sentenceModel: { embed, close() {} } });
  onTestFinished(() => cloud.close());
  const ada = await register(cloud, "ada@example.org");
  await ada.post("/v1/sync/upload", {
    tool: "claude",
    blob: JSON.stringify({ messages: [{ role: "user", content: "Oak" }] }),
  });
  await cloud.use(createRecall).settle();
  // Must come before the stream opens, or its timer would be a real one. Only intervals are faked,
  // so requests still finish.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  onTestFinished(() => void vi.useRealTimers());
  const headers = { cookie: ada.cookieHeader() };
  const stream = await cloud.request(`${WEB}/v1/notifications/stream`, { headers });
  const countPreparations = () => {
    embed.mockClear();
    // Five minutes hold one tick of the four-minute timer. The next would come at minute eight,
    // inside the second count, which therefore finds 0 only if closing the stream stopped the
    // timer.
    vi.advanceTimersByTime(5 * 60_000);
    return embed.mock.calls.length;
  };
  expect(countPreparations()).toBe(1);
  await stream.body?.cancel();
  expect(countPreparations()).toBe(0);
});
