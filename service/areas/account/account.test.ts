/** Ways in which an account could be lost, locked out or left open. */
import { TOTP } from "otpauth";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { sha256Hex } from "#node/sha256Hex.ts";
import { createAccounts } from "../../services/accounts.ts";
import { createSessions } from "../../services/auth/sessions.ts";
import { createConversations } from "../../services/conversations/conversations.ts";
import { createDeparture } from "../../services/departure.ts";
import { createDiskReserve } from "../../services/diskReserve.ts";
import { createMailbox } from "../../services/mailbox.ts";
import { createRateLimits } from "../../services/rateLimits.ts";
import { createScheduler } from "../../services/scheduler.ts";
import { fillDisk } from "../../testing/fullDisk.ts";
import {
  newProof,
  register,
  startTestCloud,
  type TestAccount,
  type TestCloud,
} from "../../testing/testCloud.ts";

let cloud: TestCloud;
let ada: TestAccount;
// Ada is the first account of every fresh service, and that makes her its administrator. Tests
// which need others register them after her.
beforeEach(async () => {
  cloud = startTestCloud();
  ada = await register(cloud, "ada@example.org");
});
afterEach(() => cloud.close());

/**
 * Works for Ada's own browser, whose cookies it replaces, and for a new one that brings no
 * session. Only the address and the proof are hers in either case.
 */
const signIn = (browser: Pick<TestAccount, "post">) =>
  browser.post("/v1/auth/login", { email: ada.email, authKeyHex: ada.authKeyHex });

test("a flood of new keys ends no running limit; its time does", () => {
  const limits = cloud.use(createRateLimits);
  // One attempt in 15 minutes. The first is at minute 0, the one at minute 2 has to throw, and the
  // one at minute 16 has to pass again.
  const guess = () => limits.take("second factor", 1, 15);
  guess();
  cloud.clock.now += 2 * 60_000;
  // The other keys arrive while the limit runs. A store that dropped running entries to make room
  // for them would forget the first guess, and the next call would not throw.
  for (let n = 0; n < 20_000; n += 1) limits.take(`login ${n}`, 10);
  expect(guess).toThrow("Too many attempts");
  cloud.clock.now += 14 * 60_000;
  guess();
});

test("nobody else's salt lookups keep an address from signing in", async () => {
  const lookUp = (email: string, headers = {}) => cloud.browser(headers).get(`/v1/auth/salt?email=${email}`);
  // Each round spends one lookup on the unknown address and tries one for Ada from another site.
  // The 62nd lookup of the unknown address is refused, while Ada's own, after 61 refusals with
  // 403, is answered: neither the other address's count nor the refused requests used up hers.
  for (let n = 0; n < 61; n += 1) {
    await lookUp("nobody@example.org");
    expect((await lookUp(ada.email, { "sec-fetch-site": "cross-site" })).status).toBe(403);
  }
  expect((await lookUp("nobody@example.org")).status).toBe(429);
  expect((await lookUp(ada.email)).body).toEqual({ argon2Salt: ada.argon2Salt });
});

test("a sign-in ends the session whose cookies it replaces", async () => {
  // The cookie is copied before the sign-in, so this browser goes on with the old session while
  // Ada's gets the new one.
  const earlier = cloud.browser({ cookie: ada.cookieHeader() });
  await signIn(ada);
  expect([(await earlier.get("/v1/auth/me")).status, (await ada.get("/v1/auth/me")).status]).toEqual([
    401, 200,
  ]);
});

test("authorizing a desktop again replaces an unused session and leaves a used one alone", async () => {
  const authorize = () => ada.post("/v1/auth/issue-tray-token", { nonce: "once" });
  const statusWith = async ({ accessToken }: { accessToken: string }) =>
    (await cloud.browser({ authorization: `Bearer ${accessToken}` }).get("/v1/auth/me")).status;
  // Both calls send the same nonce. The first token has not been used when the second call comes,
  // so it stops working. Asking with the second one is its first use, and from then on a third
  // authorization answers 409 instead of replacing it.
  const [lost, used] = [(await authorize()).body, (await authorize()).body];
  expect([await statusWith(lost), await statusWith(used)]).toEqual([401, 200]);
  expect((await authorize()).status).toBe(409);
  expect(await statusWith(used)).toBe(200);
});

test("an invitation into a team admits its address, and an application says to register now", async () => {
  const tryToRegister = async (email: string) =>
    (await cloud.browser().post("/v1/auth/register", { email, ...newProof() })).status;
  // Only Ben is invited. Cleo, whom nobody has invited, shows that registration is otherwise
  // closed.
  const { team } = (await ada.post("/v1/people/CREATE_TEAM", { name: "Harbour" })).body;
  await ada.post("/v1/people/INVITE_TEAM_MEMBER", { id: team.id, email: "ben@example.org" });
  expect([await tryToRegister("ben@example.org"), await tryToRegister("cleo@example.org")]).toEqual([
    200, 403,
  ]);

  const confirmations = {
    isAdult: true,
    notSanctioned: true,
    agreedTerms: true,
    dataAck: true,
    voluntaryAck: true,
  };
  // The address that was just refused applies and is approved at once, so the same registration
  // succeeds below without anybody's decision in between.
  const { body } = await cloud
    .browser()
    .post("/api/tester/signup", { email: "cleo@example.org", legalName: "Cleo", ...confirmations });
  expect(body).toEqual({
    alreadyApproved: true,
    canRegister: true,
    message: expect.stringContaining("Create your account now"),
  });
  expect(await tryToRegister("cleo@example.org")).toBe(200);
});

test("whoever accepts the tester agreement gets its text by mail", async () => {
  const { html, versionLabel } = (await ada.get("/api/tester/supplement")).body;
  const { status } = await ada.post("/api/tester/accept", {
    legalName: "Ada",
    documentVersion: versionLabel,
    contentSha256: sha256Hex(html),
    dataAck: true,
    ageConfirmed: true,
    scrolledToEnd: true,
  });
  expect(status).toBe(200);
  expect(cloud.use(createMailbox).list()[0]?.text).toContain("\n\nThe agreement");
});

test("a new link to confirm the address comes with a sign-in once the last has expired, never without a session", async () => {
  const countMails = () => cloud.use(createMailbox).list().length;
  expect((await cloud.browser().post("/v1/auth/resend-verification")).status).toBe(400);
  // The link sent earlier still holds, so this sign-in adds no mail. The one 25 hours later finds
  // it expired and brings the second.
  await signIn(cloud.browser());
  expect(countMails()).toBe(1);
  cloud.clock.now += 25 * 3_600_000;
  await signIn(cloud.browser());
  expect(countMails()).toBe(2);
});

test("when the administrator's account goes, the oldest remaining one takes over", async () => {
  // The array's calls are awaited one after the other, so Ben is older than Cleo and has to
  // inherit both roles.
  const others = [await register(cloud, "ben@example.org"), await register(cloud, "cleo@example.org")];
  await ada.delete("/v1/auth/me", { confirm: "DELETE" });
  const users = await Promise.all(others.map(async (other) => (await other.get("/v1/auth/me")).body.user));
  expect(users).toMatchObject([{ isAdmin: true, is_operator: true }, { isAdmin: false }]);
});

test("deleting an account that a killed service had begun to delete goes on by itself", async () => {
  const ben = await register(cloud, "ben@example.org");
  await ben.post("/v1/projects", { title: "P" });
  // This is the job a killed service would leave behind. Due at 0, it is long overdue and runs
  // without the clock being moved.
  cloud.use(createScheduler).schedule({ kind: "remove-account", key: ben.id, dueAt: 0 });
  // The work goes on in the background, so the test polls: first for the end of the session, then
  // for the account itself. Once that is gone, its projects have to be gone too, which is why the
  // last check does not wait.
  await expect.poll(async () => (await ben.get("/v1/auth/me")).status).toBe(401);
  await expect.poll(() => cloud.use(createAccounts).findById(ben.id)).toBeUndefined();
  expect(cloud.db.prepare("SELECT 1 FROM projects WHERE account_id = ?").get(ben.id)).toBeUndefined();
});

test("a service that ends amid the deletion of a large account does not wait for it", async () => {
  // A service of its own, because the test closes it halfway and the shared one is closed after
  // each test.
  const ending = startTestCloud();
  await register(ending, "ada@example.org");
  const { id } = await register(ending, "ben@example.org");
  const [accounts, conversations] = [ending.use(createAccounts), ending.use(createConversations)];
  // Enough conversations that the deletion is still under way when the service closes. One
  // transaction spares 500 separate commits.
  ending.db.transaction(() => {
    for (let at = 0; at < 500; at++)
      conversations.save(id, { tool: "chatgpt", title: null, encrypted: false, blob: "{}" });
  })();
  let left: unknown;
  const { finished } = ending.use(createDeparture).end(accounts.get(id));
  // What is left is read the moment the deletion reports its end. It stays undefined if the
  // account was already gone by then, and also if that end had not come before the close returned,
  // so the check below fails in both cases.
  void finished.then(() => {
    left = accounts.findById(id);
  });
  await ending.close();
  expect(left).toBeDefined();
});

// The first address holds a terminal's escape sequence. In the second body a number is expected,
// and the object sent instead throws when it is turned into text, because its toString cannot be
// called. Both have to end as a 400, not as a failure of the service.
test.each([
  ["/v1/auth/password-reset/request", { email: "a\u001b[2Jb@example.org" }],
  ["/v1/attestations/bind", { accountId: "a", publicKey: "a", keySignature: "a", issuedAt: { toString: 1 } }],
])("hostile input to %s is refused", async (path, body) => {
  expect((await cloud.browser().post(path, body)).status).toBe(400);
});

/** The reserve gives way to what is written next. */
const releaseReserve = (makeRoom: () => void) =>
  vi.spyOn(cloud.use(createDiskReserve), "release").mockImplementation(() => {
    // This is the function that fillDisk returned. After it the blocked writes succeed again, so a
    // test can tell a request that fell back on the reserve from one that did not.
    makeRoom();
    return true;
  });

test("on a full disk people stay signed in and can read", async () => {
  const browser = await register(cloud, "a@example.org");
  // Only updates of sessions fail. If a request two minutes later wants to refresh its session's
  // row, that must not cost the reader the answer.
  fillDisk(cloud.db, "UPDATE ON sessions");
  cloud.clock.now += 120_000;
  expect((await browser.get("/v1/auth/me")).status).toBe(200);
});

test("on a full disk the window can be signed in, and programs and assistants read on", async () => {
  // The key is made while there is still room. Afterwards, entries in both logs fail, and none of
  // the three requests may fail with them.
  const { key } = (await ada.post("/v1/api-keys")).body;
  const program = cloud.browser({ authorization: `Bearer ${key}` });
  fillDisk(cloud.db, "INSERT ON access_log", "INSERT ON audit_events");
  const replies = [
    await ada.post("/v1/auth/issue-tray-token", { nonce: "once" }),
    await program.get("/v1/projects"),
    await program.post("/mcp/actions/search_history", { query: "Why does the gate stick?" }),
  ];
  expect(replies.map(({ status }) => status)).toEqual([200, 200, 200]);
});

test("on a full disk the reserve also lets in who has a second factor", async () => {
  const { secret } = (await ada.post("/v1/auth/corvane-2fa/setup")).body;
  // The code follows the service's clock, not the real time, or the service would not recognise it
  // after the clock is moved.
  const code = () => new TOTP({ secret }).generate({ timestamp: cloud.clock.now });
  await ada.post("/v1/auth/corvane-2fa/enable", { code: code() });
  // A code holds for 30 seconds, so a minute later the sign-in sends another one than that which
  // switched the factor on.
  cloud.clock.now += 60_000;
  const makeRoom = fillDisk(cloud.db, "INSERT ON second_factors");
  const { email, authKeyHex } = ada;
  const enter = () => cloud.browser().post("/v1/auth/login", { email, authKeyHex, totp_code: code() });
  // Password and code are right, but the write for the second factor fails, so nobody is let in.
  // The clock is not moved before the next try, which therefore sends the same code: the failed
  // one must not have used it up.
  expect((await enter()).status).toBe(507);
  releaseReserve(makeRoom);
  expect((await enter()).status).toBe(200);
});

test("on a full disk the right password lets in after wrong ones, too", async () => {
  fillDisk(cloud.db, "INSERT ON access_log");
  const enter = async (authKeyHex: string) =>
    (await cloud.browser().post("/v1/auth/login", { email: ada.email, authKeyHex })).status;
  // Nine wrong proofs, each a new one, have to get the plain 401 although their log entries cannot
  // be written. The right one comes tenth.
  for (let tries = 1; tries < 10; tries++) expect(await enter(newProof().authKeyHex)).toBe(401);
  expect(await enter(ada.authKeyHex)).toBe(200);
});

test("on a full disk a connected assistant stays connected", () => {
  const sessions = cloud.use(createSessions);
  const { refreshToken } = sessions.startForProgram(ada.id);
  const session = sessions.findProgramByRefresh(refreshToken);
  // The session is started and found before the table refuses new tokens, so only the renewal
  // meets the full disk.
  releaseReserve(fillDisk(cloud.db, "INSERT ON session_tokens"));
  // A session that was not found would make this undefined, and the match would fail.
  expect(session && sessions.renewProgram(session, refreshToken)).toMatchObject({ remembered: false });
});
