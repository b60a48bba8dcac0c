/*
 * Checks how and when a notice reaches an account, in the app, by mail or in a digest, under its
 * tiers, overrides, quiet hours and mutes. A typical test saves preferences through the API,
 * raises a notice directly at the notifications service, and reads back the app's list and the
 * mailbox. The tests set the clock themselves, and what is held back goes out when the scheduler
 * runs. Tests of waiting notices therefore go through `pass`, which moves the clock first and then
 * runs what is due.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { MAX_NOTIFICATIONS } from "#common/api/notifications.ts";
import { DAY_MS } from "#common/periods.ts";
import { createMailbox } from "../../../services/mailbox.ts";
import { createNotificationRules } from "../../../services/notifications/notificationRules.ts";
import { createNotifications } from "../../../services/notifications/notifications.ts";
import { createScheduler } from "../../../services/scheduler.ts";
import {
  register,
  startTestCloud,
  type TestAccount,
  type TestCloud,
  WEB,
} from "../../../testing/testCloud.ts";

/**
 * One kind stands for each tier, so a test can name the tier it means. The digest tier is absent
 * because no notice is raised in it; its mail gathers up activity.
 */
const KIND_OF_TIER = { safety: "budget_alert", direct: "agent_approval", activity: "run_result" } as const;
type Tier = keyof typeof KIND_OF_TIER;
const ROOM = { kind: "room", id: "r1" };

let cloud: TestCloud;
let account: TestAccount;
beforeEach(async () => {
  cloud = startTestCloud();
  // This is 23:30 in Berlin, where winter time is one hour ahead. Quiet hours from 23:00 to 07:00
  // have thus begun when a test starts, and those from 22:00 to 23:00 are over.
  cloud.clock.now = Date.parse("2027-01-15T22:30:00Z");
  account = await register(cloud, "ada@example.org");
});
afterEach(() => cloud.close());

const save = (prefs: object) => account.patch("/v1/account/notification-prefs", prefs);
/**
 * Each of these notices comes from the same room, which is what lets the mute of that room silence
 * them.
 */
const notify = (tier: Tier) =>
  cloud
    .use(createNotifications)
    .notify(account.id, { kind: KIND_OF_TIER[tier], title: "News", body: "", scope: ROOM });
const mails = () => cloud.use(createMailbox).list();
/**
 * One entry for each notice in the app, then one for each mail titled "News". The order is fixed
 * by this list and says nothing of which was sent first; digests and other mails do not count.
 */
const delivered = () => [
  ...cloud
    .use(createNotifications)
    .list(account.id, 10)
    .map(() => "in_app"),
  ...mails().flatMap(({ subject }) => (subject === "News" ? "email" : [])),
];
/**
 * With 0 the clock stands still and only what is due already runs.
 */
async function pass(ms: number) {
  cloud.clock.now += ms;
  await cloud.use(createScheduler).runDue();
}
const quiet = (start: string, end: string) => ({
  quiet_hours: { enabled: true, start, end, tz: "Europe/Berlin" },
});

// An unusable channel is not the same as none: with "sms" alone the notice falls back to the app,
// while an empty list silences it. The safety tier heeds neither its own switch nor quiet hours.
test.each<[Tier, object, string[]]>([
  ["direct", {}, ["in_app", "email"]],
  ["activity", {}, ["in_app"]],
  ["direct", { tiers: { direct: { enabled: false } } }, []],
  ["direct", { tiers: { direct: { channels: ["email", "sms"] } } }, ["email"]],
  ["direct", { tiers: { direct: { channels: ["sms"] } } }, ["in_app"]],
  ["activity", { event_overrides: { run_result: { channels: ["email"] } } }, ["email"]],
  ["direct", { event_overrides: { agent_approval: { channels: [] } } }, []],
  ["direct", quiet("22:00", "23:00"), ["in_app", "email"]],
  ["safety", { tiers: { safety: { enabled: false } }, ...quiet("23:00", "07:00") }, ["in_app", "email"]],
])("a %s notice under %j arrives by %j", async (tier, prefs, channels) => {
  expect((await save(prefs)).status).toBe(200);
  notify(tier);
  expect(delivered()).toEqual(channels);
});

test.each([
  [["email", "in_app"], 1, 1],
  [["in_app"], 0, 1],
  [[], 0, 0],
])(
  "an invitation with the channels %j is mailed %i times and shown %i times",
  async (channels, mailed, shown) => {
    await save({ event_overrides: { invitation: { channels } } });
    const ben = await register(cloud, "ben@example.org");
    const { team } = (await ben.post("/v1/people/CREATE_TEAM", { name: "Library" })).body;
    await ben.post("/v1/people/INVITE_TEAM_MEMBER", { id: team.id, email: account.email });
    expect(mails().filter(({ subject }) => subject.includes("to Library"))).toHaveLength(mailed);
    // Counts the app alone here, as the subject of an invitation's mail is not "News".
    expect(delivered()).toHaveLength(shown);
  },
);

// All three nights start at 23:30 in Berlin and end at 07:00 there. In winter that is 06:00 UTC,
// 7.5 hours on; the spring night loses an hour (05:00 UTC, 6.5) and the autumn night gains one
// (06:00 UTC after a start at 21:30, 8.5).
test.each([
  ["a winter night", "2027-01-15T22:30Z", 7.5],
  ["the night to summer time", "2027-03-27T22:30Z", 6.5],
  ["the night to winter time", "2027-10-30T21:30Z", 8.5],
])("in %s quiet hours hold a notice back until they end where the account is", async (_, night, hours) => {
  await save(quiet("23:00", "07:00"));
  cloud.clock.now = Date.parse(night);
  notify("direct");
  // Stops one millisecond short of the end, so the next step shows that the end itself already
  // belongs to the day.
  await pass(hours * 3_600_000 - 1);
  expect(delivered()).toEqual([]);
  await pass(1);
  expect(delivered()).toEqual(["in_app", "email"]);
});

test("quiet hours that are turned off let go at once what they hold", async () => {
  await save(quiet("23:00", "07:00"));
  notify("direct");
  // At 23:30 the shorter hours still apply, so this change must release nothing. Only switching
  // them off does, without any time passing.
  await save(quiet("23:00", "01:00"));
  await pass(0);
  expect(delivered()).toEqual([]);
  await save({ quiet_hours: { ...quiet("23:00", "01:00").quiet_hours, enabled: false } });
  await pass(0);
  expect(delivered()).toEqual(["in_app", "email"]);
});

test("quiet hours by the clock of the profile move with it, and others stay", async () => {
  const moveTo = (profile_timezone: string) => account.post("/v1/account/preferences", { profile_timezone });
  const readZone = async () => (await account.get("/v1/account/notification-prefs")).body.quiet_hours.tz;
  await save(quiet("22:00", "07:00"));
  // The quiet hours were set for Berlin while the profile moves between two other zones, so they
  // stay where they are.
  await moveTo("America/New_York");
  await moveTo("Asia/Bangkok");
  expect(await readZone()).toBe("Europe/Berlin");

  // Now the profile and the quiet hours share a zone, and the next move takes both along. That the
  // notice below arrives at once proves it, since by Berlin's clock it would be held.
  await moveTo("Europe/Berlin");
  await moveTo("Asia/Bangkok");
  // Eight in the morning there, and two at night at home.
  cloud.clock.now = Date.parse("2027-01-16T01:00Z");
  notify("activity");
  expect(delivered()).toEqual(["in_app"]);
});

test("with mails alone chosen, a notice for an unconfirmed address appears in the app", async () => {
  // The spy works because `use` hands the notifications the same mailbox as the test. The notice
  // then goes to the app, as it would otherwise reach nobody.
  vi.spyOn(cloud.use(createMailbox), "mayWriteTo").mockReturnValue(false);
  await save({ tiers: { direct: { channels: ["email"] } } });
  notify("direct");
  expect(delivered()).toEqual(["in_app"]);
});

test("a muted room is silent until it is unmuted", async () => {
  cloud.use(createNotificationRules).mute(account.id, ROOM);
  notify("direct");
  expect([delivered(), (await account.get("/v1/rooms/mutes")).body.mutes]).toEqual([
    [],
    [{ scope_kind: "room", scope_id: "r1" }],
  ]);
  await account.delete("/v1/rooms/mutes/room/r1");
  // One entry in the end also shows that the notice from the muted time was dropped and not merely
  // held back.
  notify("activity");
  expect(delivered()).toEqual(["in_app"]);
});

test.each([
  ["by day", "01:00"],
  ["in quiet hours", "07:00"],
])("a colleague's script pushes out no notice of anybody else %s", async (_, end) => {
  await save(quiet("23:00", end));
  // This is 02:00 in Berlin: past quiet hours that end at 01:00, and well inside those that end at
  // 07:00.
  cloud.clock.now = Date.parse("2027-01-16T01:00Z");
  const ben = await register(cloud, "ben@example.org");
  notify("activity");
  const { notify: tell, list } = cloud.use(createNotifications);
  // Sends one notice more than MAX_NOTIFICATIONS, enough to push "News" out if the oldest simply
  // gave way.
  for (let number = 0; number <= MAX_NOTIFICATIONS; number++)
    tell(account.id, { kind: "own_task", senderId: ben.id, title: `${number}`, body: "" });
  // Six hours lead to 08:00 in Berlin, so held notices are due in the second case too.
  await pass(DAY_MS / 4);
  const titles = list(account.id, MAX_NOTIFICATIONS).map(({ title }) => title);
  // The newest comes first. The 101 entries are a hundred of Ben's notices and, at the very end,
  // the older one that is not his.
  expect([titles[0], titles.at(-1), titles.length]).toEqual([`${MAX_NOTIFICATIONS}`, "News", 101]);
});

test("a notice that waits for the end of the quiet hours lies encrypted", async () => {
  await save(quiet("22:00", "07:00"));
  cloud
    .use(createNotifications)
    .notify(account.id, { kind: "run_result", title: "Geese", body: "Twelve geese" });
  // Searches the bytes of the whole database. The empty list before it shows that the notice is
  // indeed still waiting.
  expect([delivered(), cloud.db.serialize().includes("Twelve geese")]).toEqual([[], false]);
});

test("activity is rolled up into one mail, at the digest's cadence", async () => {
  await save({ tiers: { digest: { cadence: "weekly" } } });
  const digests = () => mails().filter(({ subject }) => subject.startsWith("Your digest"));
  notify("activity");
  // The second notice comes on day six and does not put the mail off: it goes out on day seven
  // with both, and equal titles are counted together.
  await pass(6 * DAY_MS);
  notify("activity");
  expect(digests()).toEqual([]);
  await pass(DAY_MS);
  expect(digests()).toMatchObject([{ subject: "Your digest: 2 updates", text: "News (2 times)" }]);
});

test("whoever looks for a link among the mails of a shared computer does not read another one's news", async () => {
  notify("direct");
  await account.post("/v1/auth/password-reset/request", { email: account.email });
  const page = await (await cloud.request(WEB + cloud.localPath)).text();
  // Cuts out what the page keeps folded, even across lines, to leave what is seen on opening it.
  // The news may be in the folded part only, while the link for the password stays in sight.
  const atOnce = page.replace(/<details>.*?<\/details>/gs, "");
  expect(page).toContain("<strong>News</strong>");
  expect(atOnce).not.toContain("<strong>News</strong>");
  expect(atOnce).toMatch(/href="[^"]*password-reset/);
});

test("a new cadence holds for the digest that waits", async () => {
  await save({ tiers: { digest: { cadence: "weekly" } } });
  notify("activity");
  await save({ tiers: { digest: { cadence: "daily" } } });
  // The digest was begun under the weekly cadence, yet it is due one day after its notice, to the
  // millisecond.
  await pass(DAY_MS - 1);
  expect(mails().filter(({ subject }) => subject.startsWith("Your digest"))).toEqual([]);
  await pass(1);
  expect(mails().filter(({ subject }) => subject.startsWith("Your digest"))).toHaveLength(1);
});
