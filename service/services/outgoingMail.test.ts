/** Mails through a real SMTP server on this machine. */
import { hostname } from "node:os";
import { expect, onTestFinished, test, vi } from "vitest";
import { HOUR_MS, MINUTE_MS } from "#common/periods.ts";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { startWorkScene } from "../areas/work/testing/workScene.ts";
import { startMailServer } from "../testing/mailServer.ts";
import { register, startTestCloud } from "../testing/testCloud.ts";
import { createMailbox } from "./mailbox.ts";
import { createOutgoingMail } from "./outgoingMail.ts";
import { createScheduler } from "./scheduler.ts";

async function startMails() {
  const mails = await startMailServer();
  onTestFinished(mails.stop);
  return mails;
}

test("a mail is sent in the background, again after a failure that the operator sees, and never twice", async () => {
  const { state, url } = await startMails();
  const cloud = startTestCloud({
    env: { CORVANE_SMTP_URL: url, CORVANE_MAIL_FROM: "Corvane <corvane@example.org>" },
  });
  onTestFinished(() => cloud.close());
  const ada = await register(cloud, "ada@example.org");
  await vi.waitFor(() => expect(state.received).toHaveLength(1));
  expect(state.received[0]).toMatchObject({ to: ["ada@example.org"] });
  expect(state.received[0]?.text).toMatch(
    /From: Corvane <corvane@example.org>[\s\S]*http:\/\/127.0.0.1:4000\//,
  );

  const [mailbox, scheduler] = [cloud.use(createMailbox), cloud.use(createScheduler)];
  const pass = (time: number) => {
    cloud.clock.now += time;
    return scheduler.runDue();
  };
  state.isAway = true;
  mailbox.send({
    to: "ben@example.org",
    subject: "Hello\r\nBcc: eve@example.org",
    text: "The gate sticks.",
  });
  await pass(0);
  const notices = async () => (await ada.get("/v1/notifications")).text;
  expect(await notices()).toContain("Come back later");
  await pass(MINUTE_MS);
  await pass(4 * MINUTE_MS);
  state.isAway = false;
  await scheduler.runDue();
  expect(state.received).toHaveLength(1);
  await pass(MINUTE_MS);
  expect(state.received).toHaveLength(2);
  expect(state.received[1]?.to).toEqual(["ben@example.org"]);
  await pass(HOUR_MS);
  expect(state.received).toHaveLength(2);

  let takeAll = () => {};
  state.isReady = new Promise<void>((resolve) => {
    takeAll = resolve;
  });
  mailbox.send({ to: "ben@example.org", subject: "Hello", text: "Slow." });
  const sent = pass(0);
  await vi.waitFor(() => expect(state.received).toHaveLength(3));
  const retried = pass(MINUTE_MS);
  takeAll();
  await Promise.all([sent, retried]);
  await pass(HOUR_MS);
  expect(state.received).toHaveLength(3);

  state.isAway = true;
  mailbox.send({ to: "ben@example.org", subject: "Hello", text: "Lost." });
  for (let hour = 0; hour < 29; hour++) await pass(HOUR_MS);
  expect(
    cloud.db.prepare("SELECT count(*) FROM outgoing_mails WHERE recipient LIKE 'ben%'").pluck().get(),
  ).toBe(0);
  await ada.post("/v1/auth/login", { email: ada.email, authKeyHex: ada.authKeyHex });
  expect(await notices()).toContain("A mail to ben@example.org was given up");
});

test("a wrong setting is named at once, and so is a mail server that doesn't answer", async () => {
  const CORVANE_MAIL_FROM = "corvane@example.org";
  const start = (env: NodeJS.ProcessEnv) => startTestCloud({ env });
  for (const CORVANE_SMTP_URL of ["mail.example.org", "smtps://ada:a/b#c@mail.example.org"])
    expect(() => start({ CORVANE_SMTP_URL, CORVANE_MAIL_FROM })).toThrow(
      'CORVANE_SMTP_URL must be like "smtps://user:password@mail.example.org".',
    );
  expect(() => start({ CORVANE_SMTP_URL: "smtp://127.0.0.1:1", CORVANE_MAIL_FROM: "Corvane" })).toThrow(
    "CORVANE_SMTP_URL needs CORVANE_MAIL_FROM",
  );
  const cloud = start({ CORVANE_SMTP_URL: "smtp://127.0.0.1:1", CORVANE_MAIL_FROM });
  onTestFinished(() => cloud.close());
  await expect(cloud.use(createOutgoingMail).verify()).rejects.toThrow("ECONNREFUSED");
});

test("a password leaves this computer only for a mail server that encrypts", async () => {
  const { state, url } = await startMails();
  const verify = async (server: string) => {
    const cloud = startTestCloud({
      env: { CORVANE_SMTP_URL: server, CORVANE_MAIL_FROM: "corvane@example.org" },
    });
    onTestFinished(() => cloud.close());
    await cloud.use(createOutgoingMail).verify();
  };
  const { port } = new URL(url);
  await verify(`smtp://ada:secret@127.0.0.1:${port}`);
  expect(state.passwords).toEqual(["secret"]);
  await expect(verify(`smtp://ada:secret@${hostname()}:${port}`)).rejects.toThrow("certificate");
  const plain = await startMailServer({ encrypts: false });
  onTestFinished(plain.stop);
  const address = plain.url.replace("127.0.0.1", `ada:secret@${hostname()}`);
  await expect(verify(address)).rejects.toThrow("STARTTLS");
  expect(plain.state.passwords).toEqual([]);
  expect(state.passwords).toEqual(["secret"]);
});

test("a routine's result goes by mail to its owner, once the address is known to be theirs", async () => {
  const { state, url } = await startMails();
  const { cloud, vendors, runDueAt } = await startWorkScene({
    env: {
      CORVANE_VENDOR_KEY_OPENAI: TEST_KEY,
      CORVANE_SMTP_URL: url,
      CORVANE_MAIL_FROM: "corvane@example.org",
    },
  });
  const ben = await register(cloud, "ben@example.org");
  const routine = `meta: {kind: routine, id: "@me/brief", name: Brief}
schedule: {cron: "0 9 * * *", timezone: UTC}
prompt: Brief me
delivery: [{type: email}]`;
  await runDueAt("2031-05-05T10:00Z");
  await ben.post("/v1/auth/login", { email: ben.email, authKeyHex: ben.authKeyHex });
  const { id } = (await ben.post("/v1/routines/import", { yaml: routine })).body.routine;
  await ben.patch(`/v1/routines/${id}/enable`);

  vendors.answerNext("Feed the geese.");
  await runDueAt("2031-05-06T09:00Z");
  await ben.post("/v1/auth/login", { email: ben.email, authKeyHex: ben.authKeyHex });
  expect((await ben.get("/v1/notifications")).text).toContain("your email address is not confirmed yet");
  cloud.db.prepare("UPDATE accounts SET email_verified_at = 1 WHERE id = ?").run(ben.id);
  vendors.answerNext("Feed the ducks.");
  await runDueAt("2031-05-07T09:00Z");
  await cloud.use(createScheduler).runDue();
  const results = () => state.received.filter(({ text }) => text.includes("Feed the"));
  await vi.waitFor(() => expect(results()).toHaveLength(1));
  expect(results()).toMatchObject([
    {
      to: ["ben@example.org"],
      text: expect.stringMatching(/Subject: Brief[\s\S]*Feed the ducks\.[\s\S]*\/app\/routines\?routine=/),
    },
  ]);
});
