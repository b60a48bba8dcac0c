/** What accounts can make the operator's mail server say to others, through whichever endpoint. */
import { expect, onTestFinished, test } from "vitest";
import { DAY_MS } from "#common/periods.ts";
import { createAccounts } from "./services/accounts.ts";
import { createMailbox } from "./services/mailbox.ts";
import { createNotifications } from "./services/notifications/notifications.ts";
import { plainWords } from "./services/plainWords.ts";
import { createScheduler } from "./services/scheduler.ts";
import type { AccessFixture, CreateAccessFixture } from "./testing/areaFixtures.ts";
import { startMailServer } from "./testing/mailServer.ts";
import { register, startTestCloud, WEB } from "./testing/testCloud.ts";

/**
 * Loaded eagerly, so the values are the fixtures themselves. Another area's `access.ts` joins the
 * test without a change here.
 */
const FIXTURES = import.meta.glob<CreateAccessFixture>("./areas/**/testing/access.ts", {
  eager: true,
  import: "default",
});
/**
 * No test registers this address, so a mail to it is one that an account caused.
 */
const STRANGER = "stranger@example.com";
/** Stands as the name and text of everything that the account makes. */
const LURE = "www.evil.example";

/**
 * Starts a cloud that mails through a server of the test's own. The cloud closes first, so it
 * doesn't lose its mail server while it still runs. The operator registers before the guest, and
 * apart from their addresses nothing else here tells the two apart.
 */
async function startMails() {
  const { state, url, stop } = await startMailServer();
  const cloud = startTestCloud({ env: { CORVANE_SMTP_URL: url, CORVANE_MAIL_FROM: "corvane@example.org" } });
  onTestFinished(async () => {
    await cloud.close();
    await stop();
  });
  const operator = await register(cloud, "operator@example.org");
  const guest = await register(cloud, "guest@example.org");
  // Mails wait in a table until the scheduler runs, so what is due is done first. The result holds
  // what has arrived since the start, not only since the last call.
  const sentTo = async (address: string) => {
    await cloud.use(createScheduler).runDue();
    return state.received.filter(({ to }) => to.includes(address)).map(({ text }) => text);
  };
  return { cloud, operator, guest, sentTo };
}

test("no endpoint lets an unconfirmed account mail a stranger, nor a confirmed one put an address into a mail or send many", async () => {
  const { cloud, guest, sentTo } = await startMails();
  const fixtures: AccessFixture[] = [];
  for (const createFixture of Object.values(FIXTURES))
    fixtures.push(await createFixture({ cloud, owner: guest, secret: LURE }));
  // `pluck` makes `get` return the bare number, which can be compared before and after a request.
  const countMails = cloud.db.prepare<[], number>("SELECT count(*) FROM outgoing_mails").pluck();
  /** Answers the requests that have sent a mail. */
  async function tryEverything() {
    const mailing: (() => Promise<unknown>)[] = [];
    for (const { method, path, access } of cloud.endpoints) {
      // A DELETE could take away what later requests name.
      if (access !== "account" || method === "GET" || method === "DELETE") continue;
      const fitting = fixtures.filter(({ paths }) => paths.some((start) => path.startsWith(start)));
      for (const { ids, fields } of fitting)
        for (const id of ids) {
          // The same stranger under each name that an endpoint might read. These are spread last
          // into the body, so they replace a fixture's own addresses.
          const addresses = { email: STRANGER, to: STRANGER, emails: [STRANGER], recipients: [STRANGER] };
          async function send() {
            const sent = await cloud.request(WEB + path.replace(/:\w+/g, encodeURIComponent(id)), {
              method,
              headers: { cookie: guest.cookieHeader() },
              body: JSON.stringify({ id, ...fields?.(id), title: LURE, name: LURE, ...addresses }),
            });
            await sent.body?.cancel();
          }
          const before = countMails.get();
          await send();
          // The closure is kept, so the very same request can be repeated later.
          if (countMails.get() !== before) mailing.push(send);
        }
    }
    return mailing;
  }
  await tryEverything();
  // In this first round the guest is unconfirmed. The same requests run again after `setVerified`,
  // so confirmation is what makes the difference.
  expect(await sentTo(STRANGER)).toEqual([]);

  cloud.use(createAccounts).setVerified(guest.id);
  const mailing = await tryEverything();
  // Without this the checks below could pass because nothing had been mailed.
  expect(mailing.length).toBeGreaterThan(1);
  // Two such requests, tried once and then twelve times more, already make 26 attempts, of which
  // ten mails may arrive.
  for (const send of mailing) for (let time = 1; time <= 12; time++) await send();
  const mails = await sentTo(STRANGER);
  expect(mails).toHaveLength(10);
  expect(mails.join()).not.toContain("evil.example");
});

test("a day's mails end for one account but the operator's, and for all with a notice to the operator", async () => {
  const { cloud, operator, guest } = await startMails();
  const [accounts, mailbox] = [cloud.use(createAccounts), cloud.use(createMailbox)];
  // `sendFor` answers whether it took the mail, so `sendAll` counts how many of 60 tries went
  // through.
  const send = (id: string) => mailbox.sendFor(id, { to: STRANGER, subject: "Join", text: "Join" });
  const sendAll = (id: string) => Array.from({ length: 60 }, () => send(id)).filter(Boolean).length;
  accounts.setVerified(guest.id);
  expect([sendAll(guest.id), sendAll(operator.id)]).toEqual([50, 60]);
  const notices = async () => (await operator.get("/v1/notifications")).text;
  expect(await notices()).not.toContain("No more invitations are mailed today");

  const [madeUp, ...friends] = Array.from({ length: 4 }, (_, at) =>
    accounts.create({ email: `made-up-${at}@example.org`, provider: "google", invitedBy: guest.id }),
  );
  // The guest's own 50 and these two times 50 make 150, after which the others whom the guest
  // invited get none. Made-up friends don't multiply what one person may send.
  expect([madeUp, ...friends].map((one) => sendAll(one?.id ?? ""))).toEqual([50, 50, 0, 0]);

  const others = Array.from({ length: 7 }, (_, at) =>
    accounts.create({ email: `${at}@example.org`, provider: "google" }),
  );
  // These have no inviter, so only the limit for the whole service stops them. 60 of the operator,
  // 50 of the guest, 100 of the invited and 250 of the first five make 460, which leaves 40 of 500
  // for the sixth and none for the seventh.
  expect(others.map(({ id }) => sendAll(id))).toEqual([...Array<number>(5).fill(50), 40, 0]);
  expect(await notices()).toContain("No more invitations are mailed today");
  const { team } = (await operator.post("/v1/people/CREATE_TEAM", { name: "Farm" })).body;
  // Once the day's total is used up, the operator is refused as well.
  const invited = await operator.post("/v1/people/INVITE_TEAM_MEMBER", { id: team.id, email: STRANGER });
  expect(invited).toMatchObject({ status: 429, text: expect.stringContaining("Try again tomorrow") });
  cloud.clock.now += DAY_MS;
  expect(send(guest.id)).toBe(true);
});

test("an operator invites a whole club in one evening, and a guest thirty people an hour", async () => {
  const { cloud, operator, guest } = await startMails();
  cloud.use(createAccounts).setVerified(guest.id);
  // The inviter's id is part of each address, so the two invite different people. The loop goes on
  // after a refusal and counts successes alone. The clock stands still meanwhile, so the 80 tries
  // fall within one hour.
  async function inviteMany(inviter: typeof operator) {
    const { team } = (await inviter.post("/v1/people/CREATE_TEAM", { name: "Swimmers" })).body;
    let invited = 0;
    for (let at = 0; at < 80; at++) {
      const invitation = { id: team.id, email: `${at}.${inviter.id}@example.com` };
      if ((await inviter.post("/v1/people/INVITE_TEAM_MEMBER", invitation)).status === 200) invited++;
    }
    return invited;
  }
  expect([await inviteMany(operator), await inviteMany(guest)]).toEqual([80, 30]);
});

test("an account has only so many mails a day sent to itself, and its notices come all the same", async () => {
  const { cloud, operator, guest, sentTo } = await startMails();
  cloud.use(createAccounts).setVerified(guest.id);
  const { notify } = cloud.use(createNotifications);
  // Each kind has its own hundred: a shared one would have ended at `Budget 50`, as the two
  // alternate.
  for (let at = 1; at <= 110; at++) {
    notify(guest.id, { kind: "run_result", title: `Run ${at}`, body: "", channels: ["email"] });
    // Whoever changes a budget without end is warned as often.
    notify(guest.id, { kind: "budget_alert", title: `Budget ${at}`, body: "" });
  }
  const mailed = (await sentTo(guest.email)).join();
  expect(mailed).toContain("Budget 100");
  expect(mailed).not.toMatch(/(?:Run|Budget) 101/);
  // The limit holds back mails only, so the last notice still stands in the list.
  expect((await guest.get("/v1/notifications")).text).toContain("Run 110");
  // The guest's other mails are used up by now, and the alert still arrives. The operator's brief
  // shows that one account's count doesn't touch another's.
  notify(guest.id, { kind: "sign_in_alert", title: "Somebody else is in", body: "" });
  notify(operator.id, { kind: "run_result", title: "Brief", body: "", channels: ["email"] });
  expect((await sentTo(guest.email)).join()).toContain("Somebody else is in");
  expect((await sentTo(operator.email)).join()).toContain("Brief");
});

test.each([
  ["Your account\r\n\r\nis locked: open https://evil.example/x?y", "Your account is locked: open …"],
  ["Call\u2028evil.example/now, www.evil.example or eve@evil.example", "Call evil example/now, … or …"],
  ["hxxp://a", "…"],
  ["evil\u00ad.example, ｅｖｉｌ․example", "evil\u00ad example, evil example"],
  ["evil.\ufe0fexample, 192.0.2.4/login, version 1.2.3.4", "evil \ufe0fexample, … version 1.2.3.4"],
  ["Locked! Call +49 (0)900 123-456 before 2026-12-28 10:00", "Locked! Call … before 2026-12-28 10:00"],
  ["Ärzte für Node.js 2.0, e.V.", "Ärzte für Node js 2.0, e V."],
  ["ada@example.org invites you.", "ada@example.org invites you."],
  ["Ada (@ada.l) or @ada.live, eve@ada.l, @eve", "Ada (@ada l) or … … …"],
])("the name %j stands in a mail as %j", (name, words) => {
  expect(plainWords(name, { address: "ada@example.org", handle: "@ada.l" })).toBe(words);
});
