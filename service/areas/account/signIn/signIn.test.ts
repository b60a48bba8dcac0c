/** Registering, sessions, the second factor and the ways back into an account. */
import { PassThrough } from "node:stream";
import { type TOTP, URI } from "otpauth";
import { afterAll, afterEach, beforeEach, expect, test, vi } from "vitest";
import { createAccounts } from "../../../services/accounts.ts";
import { createInvitations } from "../../../services/auth/invitations.ts";
import { createSessions, type Grant, type Session } from "../../../services/auth/sessions.ts";
import { createOneTimeTokens, type TokenKind } from "../../../services/auth/tokens.ts";
import { createTelegram } from "../../../services/notifications/telegram.ts";
import { createOpenConnections } from "../../../services/openConnections.ts";
import {
  desktopTokens,
  newProof,
  register,
  startTestCloud,
  type TestCloud,
} from "../../../testing/testCloud.ts";

/**
 * Set anew for each test. Its clock only moves when a test moves it, which lets days pass without
 * waiting.
 */
let cloud: TestCloud;
let logged: string[];
// Tests count rows, tries and sessions, so each begins with a cloud of its own and an empty log.
beforeEach(() => {
  logged = [];
  cloud = startTestCloud({ log: (line) => logged.push(line) });
});
afterEach(() => cloud.close());
// Once at the end is enough, since only the last test puts a stub in place.
afterAll(() => vi.restoreAllMocks());

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

test("the first account is open to whoever runs the service, later ones to the invited", async () => {
  const visitor = cloud.browser();
  expect((await visitor.get("/v1/corvane/site-config")).body).toMatchObject({ invite_only: false });
  // Written with capitals and a trailing space on purpose: the account has the address trimmed and
  // in lower case.
  const first = await register(cloud, "First@Example.org ");
  expect((await first.get("/v1/auth/me")).body.user).toMatchObject({
    email: "first@example.org",
    isAdmin: true,
  });
  expect((await visitor.get("/v1/corvane/site-config")).body).toMatchObject({ invite_only: true });

  const email = "second@example.org";
  // The same request is sent three times: before the invitation, after it, and once the account
  // exists. Each time the answer is another one.
  const attempt = () => cloud.browser().post("/v1/auth/register", { email, ...newProof() });
  expect((await attempt()).body.error).toBe("invite_required");
  const application = {
    email,
    legalName: "Second",
    isAdult: true,
    notSanctioned: true,
    agreedTerms: true,
    dataAck: true,
    voluntaryAck: true,
  };
  await visitor.post("/api/tester/signup", application);
  expect(cloud.lastLink()).toMatch(/^\/register\?invitation=/);
  // The invitation from the link is not sent along. The test cloud does not run on a public
  // origin, where the register route would insist on it.
  const { user } = (await attempt()).body;
  expect(user).toMatchObject({ isAdmin: false });
  expect(await attempt()).toMatchObject({ status: 409, body: { message: "Conflict" } });

  // Who applies once more is let in by a link, which works once, and only into a confirmed account.
  await visitor.post("/api/tester/signup", application);
  // The address has not been confirmed yet, so the mail only points to the sign-in page and
  // carries no token.
  expect(cloud.lastLink()).toBe("/login");
  cloud.use(createAccounts).setVerified(user.id);
  expect((await visitor.post("/api/tester/signup", application)).body.alreadyApproved).toBe(true);
  // The token is the last part of the path here, not a query parameter as in the reset mail.
  const token = cloud.lastLink().split("/").at(-1);
  // Its owner may have sent it to somebody, to read what that person writes.
  expect((await first.post("/v1/auth/magic-login", { token })).body.error).toBe("another_account");
  // The refusal has not touched the session that the first user already had.
  expect((await first.get("/v1/auth/me")).status).toBe(200);
  // In a browser that has never been in the account, the user must learn whose it is.
  const asked = await cloud.browser().post("/v1/auth/magic-login", { token });
  expect(asked).toMatchObject({ status: 409, body: { error: "confirm_account" } });
  expect(asked.body.message).toContain(email);
  // The two refusals above did not spend the token. This sign-in does, so the next try with it
  // gets a 400.
  const confirmed = await visitor.post("/v1/auth/magic-login", { token, is_confirmed: true });
  expect(confirmed.body.user.email).toBe(email);
  expect((await cloud.browser().post("/v1/auth/magic-login", { token })).status).toBe(400);

  // This browser has been in the account by now, so after signing out the next link works without
  // is_confirmed.
  await visitor.post("/v1/auth/logout");
  await visitor.post("/api/tester/signup", application);
  const next = { token: cloud.lastLink().split("/").at(-1) };
  expect((await visitor.post("/v1/auth/magic-login", next)).body.user.email).toBe(email);
});

test("the owner of an address can't confirm the account that a stranger registered under it", async () => {
  const owner = await register(cloud, "owner@example.org");
  const registrant = await register(cloud, "work@example.org");
  const token = cloud.lastLink().split("=").at(-1);
  const isVerified = async () => (await registrant.get("/v1/auth/me")).body.user.email_verified;

  // Two paths take the same token. On both, neither a signed-out browser nor one signed in to
  // another account may confirm.
  for (const path of [`/v1/auth/verify-email?token=${token}`, `/api/tester/confirm?id=${token}`])
    for (const reader of [cloud.browser(), owner]) expect((await reader.get(path)).status).toBe(403);
  expect(await isVerified()).toBe(false);
  // The same link works in the session that registered the account, so the refusals did not use it
  // up.
  await registrant.get(`/v1/auth/verify-email?token=${token}`);
  expect(await isVerified()).toBe(true);
});

test("a whole class registers at once from one school's network, whatever one of them tries", async () => {
  // Takes the place of the first account, which needs no invitation and would blur what follows.
  await register(cloud, "teacher@example.org");
  cloud.use(createInvitations).invite("joker@example.org");
  // Ten times 365 days leaves out the leap days, so the joker is a few days short of ten and well
  // under the age of consent.
  const birth = new Date(cloud.clock.now - 10 * 365 * DAY).toISOString().slice(0, 10);
  const joker = { email: "joker@example.org", ...newProof(), date_of_birth: birth };
  const attempt = async () => (await cloud.browser().post("/v1/auth/register", joker)).status;
  // All 20 tries of this address fail for want of consent, and still they count: the next one is a
  // 429.
  for (let tries = 0; tries < 20; tries++) expect(await attempt(), "without a parent's word").toBe(403);
  expect(await attempt()).toBe(429);
  // Thirty is more than the 20 tries that one count allows, so this only passes because each
  // invited address is counted by itself.
  for (let at = 0; at < 30; at++) {
    const { id } = await register(cloud, `pupil-${at}@example.org`);
    expect(cloud.use(createAccounts).findById(id)).toBeDefined();
  }
});

test("a child's account waits for a parent", async () => {
  const fields = { email: "child@example.org", ...newProof(), date_of_birth: "2020-01-01" };
  // The last day on which consent is needed: 2032 - 2020 = 12. One day later the child would be
  // 13.
  cloud.clock.now = Date.parse("2032-12-31");
  const asked = await cloud.browser().post("/v1/auth/register", fields);
  expect(asked.body.error).toBe("parental_consent_required");
  // Whoever runs the service enters the code through a page of its own. The code is the
  // consent_token that the refused registration got back.
  const answer = await cloud.request(`http://127.0.0.1:4000${cloud.localPath}`, {
    method: "POST",
    body: new URLSearchParams({ code: asked.body.consent_token }),
  });
  expect(await answer.text()).toContain("child@example.org can register now.");
  // The very same request now goes through, and the consent is what makes the account a child's.
  expect((await cloud.browser().post("/v1/auth/register", fields)).body.user.account_type).toBe("child");
});

test("a browser's session lives while it is used, and its renewal survives a lost answer", async () => {
  const browser = await register(cloud, "a@example.org");
  // Six steps of twelve hours make three days. Each request comes soon enough after the last one
  // to keep the session alive.
  for (let hours = 0; hours < 72; hours += 12) {
    cloud.clock.now += DAY / 2;
    expect((await browser.get("/v1/auth/me")).status).toBe(200);
  }
  // A copy is needed, as the renewal replaces the cookies in the browser's own map.
  const before = new Map(browser.cookies);
  expect((await browser.post("/v1/auth/refresh")).status).toBe(200);
  expect(browser.cookies.get("corvane_session")).not.toBe(before.get("corvane_session"));

  // Stands for a browser that never got the answer: it still has the old cookies after the server
  // has renewed them.
  const lost = cloud.browser();
  for (const [name, value] of before) lost.cookies.set(name, value);
  // Half a minute after the renewal the old token still works. With two more minutes gone, the
  // same cookies get a 401.
  cloud.clock.now += MINUTE / 2;
  expect((await lost.post("/v1/auth/refresh")).status).toBe(200);
  cloud.clock.now += 2 * MINUTE;
  const late = cloud.browser();
  for (const [name, value] of before) late.cookies.set(name, value);
  expect((await late.post("/v1/auth/refresh")).status).toBe(401);
  // With no token at all the answer is 400, as there is nothing that could have expired.
  expect((await cloud.browser().post("/v1/auth/refresh")).status).toBe(400);

  // This session was renewed above but then lay unused for two days, which ends it.
  cloud.clock.now += 2 * DAY;
  expect((await lost.get("/v1/auth/me")).status).toBe(401);
});

test("a desktop has a session of its own, which it renews and ends", async () => {
  const browser = await register(cloud, "a@example.org");
  // Both requests have the same nonce, so the second takes the place of the first: the first
  // access token is refused, and only one desktop is listed.
  const first = (await browser.post("/v1/auth/issue-tray-token", { nonce: "n" })).body;
  const { accessToken, refreshToken } = (await browser.post("/v1/auth/issue-tray-token", { nonce: "n" }))
    .body;
  // A client that shows its access token in a header and has no cookies, as a desktop does.
  const as = (token: string) => cloud.browser({ authorization: `Bearer ${token}` });
  expect((await as(first.accessToken).get("/v1/auth/me")).status).toBe(401);
  expect((await as(accessToken).get("/v1/auth/me")).status).toBe(200);
  const { devices } = (await browser.get("/v1/auth/devices")).body;
  expect(devices.map(({ platform }: { platform: string }) => platform).sort()).toEqual([
    "browser",
    "desktop",
  ]);

  // Two hours are more than an access token lives. The refresh token in the body still renews the
  // session, although the header carries the expired one.
  cloud.clock.now += 2 * 60 * MINUTE;
  expect((await as(accessToken).get("/v1/auth/me")).status).toBe(401);
  const renewed = (await as(accessToken).post("/v1/auth/refresh", { refreshToken })).body;
  expect((await as(renewed.accessToken).get("/v1/auth/export")).status).toBe(200);
  // Signs out the desktop alone: the browser from which it got its tokens stays signed in.
  await as(renewed.accessToken).post("/v1/auth/logout");
  expect((await as(renewed.accessToken).get("/v1/auth/me")).status).toBe(401);
  expect((await browser.get("/v1/auth/me")).status).toBe(200);
});

/**
 * Each renewal comes from a browser without cookies, so the token in the body is all that the
 * server has to go by.
 */
const renew = ({ refreshToken }: { refreshToken: string }) =>
  cloud.browser().post("/v1/auth/refresh", { refreshToken });

// A spent token stays good for as long as its successor has not been used. The desktop still has
// `held`, as `lost` never reached it, and a day later `held` renews once more.
test("a desktop stays signed in when the answer to its renewal got lost and the line was away", async () => {
  const held = await desktopTokens(await register(cloud, "a@example.org"));
  cloud.clock.now += 2 * 60 * MINUTE;
  const lost = (await renew(held)).body;
  cloud.clock.now += DAY;
  const second = await renew(held);
  expect(second.status).toBe(200);

  // Using the token from the second answer shows that it arrived. Two minutes later both `held`
  // and the unused `lost` are refused, while the newest goes on.
  const third = await renew(second.body);
  expect(third.status).toBe(200);
  cloud.clock.now += 2 * MINUTE;
  for (const spent of [held, lost]) expect((await renew(spent)).status).toBe(401);
  expect((await renew(third.body)).status).toBe(200);
});

// One token is renewed twice, which gives two successors. The owner renews theirs next, and that
// settles it: after two minutes the other successor is refused and the owner's line continues.
test("a copy of a desktop's token does not stay signed in beside its owner", async () => {
  const copied = await desktopTokens(await register(cloud, "a@example.org"));
  cloud.clock.now += 2 * 60 * MINUTE;
  const owner = (await renew(copied)).body;
  const thief = (await renew(copied)).body;
  const next = (await renew(owner)).body;
  cloud.clock.now += 2 * MINUTE;
  expect((await renew(thief)).status).toBe(401);
  expect((await renew(next)).status).toBe(200);
});

// Thirty renewals would leave some thirty rows if none were removed. Fewer than 12 leaves room for
// a week of daily ones and a few besides.
test("a desktop that is on for a month leaves the spent tokens of a week", async () => {
  let { refreshToken } = await desktopTokens(await register(cloud, "a@example.org"));
  for (let day = 0; day < 30; day++) {
    cloud.clock.now += DAY;
    // The brackets are needed: a statement that starts with a brace would be read as a block, not
    // as an assignment.
    ({ refreshToken } = (await cloud.browser().post("/v1/auth/refresh", { refreshToken })).body);
  }
  const stored = cloud.db.prepare("SELECT count(*) FROM session_tokens WHERE kind = 'refresh'").pluck().get();
  expect(stored).toBeLessThan(12);
});

test("the second factor: codes work once, and so do recovery codes", async () => {
  const { email, authKeyHex, ...browser } = await register(cloud, "a@example.org");
  const { qr_url } = (await browser.post("/v1/auth/corvane-2fa/setup")).body;
  const app = URI.parse(qr_url) as TOTP;
  // Made from the cloud's clock, so moving that clock gives a new code and leaving it gives the
  // same one again.
  const code = () => app.generate({ timestamp: cloud.clock.now });
  // A wrong code is a 400 here and not a 401, as the browser is still signed in.
  expect((await browser.post("/v1/auth/corvane-2fa/enable", { code: "000000" })).status).toBe(400);
  const enable = async () => (await browser.post("/v1/auth/corvane-2fa/enable", { code: code() })).body;
  // Enabled twice to get two sets of recovery codes. The minute between is needed because the same
  // code would not be taken again, and the first set is void once the second exists.
  const lost = await enable();
  cloud.clock.now += MINUTE;
  const { backup_codes } = await enable();
  expect(backup_codes).toHaveLength(10);

  const login = (totp_code?: string) =>
    cloud.browser().post("/v1/auth/login", { email, authKeyHex, ...(totp_code && { totp_code }) });
  expect((await login()).body).toEqual({ requires_2fa: true });
  // The clock has not moved since the second factor was enabled, so this is the code already used
  // there.
  expect((await login(code())).status).toBe(401);
  cloud.clock.now += MINUTE;
  expect((await login(code())).body.user.email).toBe(email);
  // Capitals make no difference to a recovery code. This use spends it, so the next line is
  // refused with the same code in its own spelling.
  expect((await login(backup_codes[0].toUpperCase())).status).toBe(200);
  expect((await login(backup_codes[0])).status).toBe(401);
  expect((await login(lost.backup_codes[0])).status).toBe(401);

  // Time passes so that the wrong codes above do not mix with the round that follows.
  cloud.clock.now += 20 * MINUTE;
  // Ten wrong codes, ten seconds apart. The password is right each time, so it is the codes that
  // bring the pause, and even a right one is then refused.
  for (let tries = 0; tries < 10; tries++) {
    cloud.clock.now += 10_000;
    await login("123456");
  }
  expect((await login(code())).status).toBe(429);
  cloud.clock.now += 20 * MINUTE;
  expect((await browser.post("/v1/auth/corvane-2fa/disable", { code: code() })).status).toBe(200);
  // With the second factor off, the password alone gives a session again and no longer
  // requires_2fa.
  expect((await login()).body.user.email).toBe(email);
});

/** Of links and codes: whether a new password that came by mail ends them, since whoever knew the old one may have them. */
const ENDS_WITH_PASSWORD: Record<TokenKind, boolean> = {
  "password-reset": true,
  "program-code": true,
  "telegram-link": true,
  "verify-email": false,
  registration: false,
  "magic-login": false,
  "parental-consent": false,
  "space-invite": false,
  "whiteboard-invite": false,
  "sso-request": false,
  "sso-answer": false,
  expense: false,
  "oauth-state": false,
  "oauth-second-factor": false,
};

test("a new password ends every session, the Telegram chat and codes for new ones, and its link works once and not for long", async () => {
  const { id, email, authKeyHex, ...browser } = await register(cloud, "a@example.org");
  cloud.use(createTelegram);
  cloud.db.prepare("INSERT INTO telegram_links VALUES (?, 7, '[]')").run(id);
  const tokens = cloud.use(createOneTimeTokens);
  // One token of each kind, all for this account. The table above is typed by TokenKind, so a new
  // kind does not compile until somebody has decided whether a password ends it. Sixty minutes
  // outlast the 31 that pass below.
  const codes = (Object.keys(ENDS_WITH_PASSWORD) as TokenKind[]).map((kind) => ({
    kind,
    code: tokens.issue(kind, {}, { minutes: 60, accountId: id }),
  }));
  const visitor = cloud.browser();
  const ask = async () => {
    expect((await visitor.post("/v1/auth/password-reset/request", { email })).status).toBe(200);
    return cloud.lastLink().split("token=")[1];
  };
  // An address without an account gets the same 200 as one that has one.
  expect((await visitor.post("/v1/auth/password-reset/request", { email: "no@example.org" })).status).toBe(
    200,
  );
  const next = newProof();
  const confirm = (token: unknown) =>
    visitor.post("/v1/auth/password-reset/confirm", {
      token,
      newAuthKeyHex: next.authKeyHex,
      newArgon2Salt: next.argon2Salt,
    });
  const late = await ask();
  // One minute more than the 30 that the mail promises.
  cloud.clock.now += 31 * MINUTE;
  expect((await confirm(late)).status).toBe(400);
  // The first use sets the password and revokes the link, so the second use of the same token gets
  // a 400.
  const token = await ask();
  expect((await confirm(token)).status).toBe(200);
  expect((await confirm(token)).status).toBe(400);
  expect(cloud.db.prepare("SELECT * FROM telegram_links").all()).toEqual([]);
  // The payload was empty, so a token that is still good reads as {} and a revoked one as
  // undefined.
  for (const { kind, code } of codes)
    expect(tokens.read(kind, code), kind).toEqual(ENDS_WITH_PASSWORD[kind] ? undefined : {});
  // The visitor was signed out when confirming, so this was no own change and every session ended,
  // the registering browser's included.
  expect((await browser.get("/v1/auth/me")).status).toBe(401);
  expect((await visitor.post("/v1/auth/login", { email, authKeyHex })).status).toBe(401);
  // The salt has changed with the password. A client that kept the old one would derive a key that
  // no longer fits.
  expect((await visitor.get(`/v1/auth/salt?email=${email}`)).body.argon2Salt).toBe(next.argon2Salt);
  expect((await visitor.post("/v1/auth/login", { email, authKeyHex: next.authKeyHex })).status).toBe(200);
});

test("a browser has one row among the devices, however often it signs in", async () => {
  const { email, authKeyHex, ...browser } = await register(cloud, "a@example.org");
  const devices = async () => (await browser.get("/v1/auth/devices")).body.devices;
  // Only the two session cookies are removed. What else the browser holds stays, and by that it is
  // recognised as the same device.
  for (let times = 0; times < 3; times++) {
    // The browser was closed, and its session with it.
    browser.cookies.delete("corvane_session");
    browser.cookies.delete("corvane_refresh");
    await browser.post("/v1/auth/login", { email, authKeyHex });
  }
  // toMatchObject also compares the length of an array, so this checks that there is exactly one
  // row.
  expect(await devices()).toMatchObject([{ current: true }]);
  // A browser without any cookies is a new device and adds a second row.
  await cloud.browser().post("/v1/auth/login", { email, authKeyHex });
  expect(await devices()).toHaveLength(2);
});

test("signing in in a second tab cuts off nothing that the first one waits for, and signing out does", async () => {
  const { id, email, authKeyHex, ...browser } = await register(cloud, "a@example.org");
  const connections = cloud.use(createOpenConnections);
  const answer = new PassThrough();
  // The stream stands for an answer still being sent, held under the session that the browser got
  // when it registered.
  connections.hold(cloud.use(createSessions).list(id)[0] as Session, answer);
  // Nothing is cut until cutEnded runs, so it is called before each look at the stream.
  const isCut = () => {
    connections.cutEnded();
    return answer.destroyed;
  };
  // Signing in again from the same browser leaves the session that holds the answer in force. Only
  // signing out ends it, and the answer with it.
  await browser.post("/v1/auth/login", { email, authKeyHex });
  expect(isCut()).toBe(false);
  await browser.post("/v1/auth/logout");
  expect(isCut()).toBe(true);
});

test("one stranger causes ten mails a day to an address, whose owner still gets one", async () => {
  const { email } = await register(cloud, "a@example.org");
  const asked = { legalName: "Eve", isAdult: true, notSanctioned: true, agreedTerms: true, dataAck: true };
  // Both ways send mail to the address and draw on one count. With a count for each, twelve
  // alternating requests would all pass.
  const ways = ["/v1/auth/password-reset/request", "/api/tester/signup"];
  const askFrom = async (sender: string, way = ways[0]) => {
    const browser = cloud.browser({ "x-forwarded-for": sender });
    return (await browser.post(`${way}`, { email, ...asked, voluntaryAck: true })).status;
  };
  const statuses: number[] = [];
  // Twelve requests, five minutes apart, take an hour and so stay within the day. Ten pass and the
  // last two are refused.
  for (let times = 0; times < 12; times++) {
    statuses.push(await askFrom("192.0.2.7", ways[times % 2]));
    cloud.clock.now += 5 * MINUTE;
  }
  expect(statuses).toEqual([...Array<number>(10).fill(200), 429, 429]);
  // Another sender still gets a mail to the same address through, though the first one has used up
  // its ten.
  expect(await askFrom("198.51.100.1")).toBe(200);
});

test("what a stranger begins without end is refused, and leaves nothing that fills the disk or the memory", async () => {
  const visitor = cloud.browser();
  // All rounds but the last have to pass, and the last has to be refused: 301 means that 300 go
  // through. Below 400 also takes in the redirect to a provider.
  const repeat = async (count: number, send: (round: number) => Promise<{ status: number }>) => {
    for (let round = 1; round < count; round++) expect((await send(round)).status).toBeLessThan(400);
    expect((await send(count)).status).toBe(429);
  };
  const begin = () => visitor.get("/v1/oauth/google");
  await repeat(301, begin);
  // Sixteen minutes on, the sender may begin again, and the tokens of the 300 earlier trips have
  // gone. The one row left belongs to the trip just begun.
  cloud.clock.now += 16 * MINUTE;
  await begin();
  expect(cloud.db.prepare("SELECT count(*) FROM one_time_tokens").pluck().get()).toBe(1);
  // Each address is a different one without an account, so it is the sender that is counted here:
  // 1,000 pass and the next is refused.
  await repeat(1_001, (round) =>
    visitor.post("/v1/auth/password-reset/request", { email: `${round}@example.org` }),
  );
});

test("an account has so many sign-ins and links at most, and the oldest make room for new ones", async () => {
  const { id: accountId } = await register(cloud, "a@example.org");
  const tokens = cloud.use(createOneTimeTokens);
  // One link more than there is room for: of 2,001 the very first is gone, and the second, with
  // `at` 1, can still be read.
  const links = Array.from({ length: 2_001 }, (_, at) =>
    tokens.issue("whiteboard-invite", { at }, { minutes: 60, accountId }),
  );
  const read = (link: string | undefined) => tokens.read("whiteboard-invite", link);
  expect([read(links[0]), read(links[1])]).toEqual([undefined, { at: 1 }]);

  const sessions = cloud.use(createSessions);
  const desktop = { name: "Test", platform: "desktop", remembered: true };
  // The same for sessions: the first desktop started has been pushed out, the second is still in.
  const grants = Array.from({ length: 1_001 }, () => sessions.start(accountId, desktop));
  const isIn = (grant: Grant | undefined) => sessions.find(grant?.accessToken ?? "") !== undefined;
  expect([isIn(grants[0]), isIn(grants[1])]).toEqual([false, true]);
});

test("a new password that its owner sets while signed in ends no application's access", async () => {
  const { email, ...browser } = await register(cloud, "a@example.org");
  const stranger = await register(cloud, "b@example.org");
  // An API key stands for an application's access, which an own change must leave alone and a
  // reset from outside must end.
  const { key } = (await browser.post("/v1/api-keys", { label: "Script" })).body;
  const tryKey = async () =>
    (await cloud.request("/api/v1/models", { headers: { authorization: `Bearer ${key}` } })).status;
  const blob = (hex: string) => JSON.stringify({ iv: hex, ciphertext: hex });
  await browser.post("/v1/byok/openai", { key_blob: blob("01") });

  // The link always comes from the owner's mail. `from` says in which browser it is opened, and
  // that alone decides whose change it is.
  const confirm = async (from: Pick<typeof stranger, "post">, more = {}) => {
    await browser.post("/v1/auth/password-reset/request", { email });
    const { authKeyHex: newAuthKeyHex, argon2Salt: newArgon2Salt } = newProof();
    const body = { token: cloud.lastLink().split("token=")[1], newAuthKeyHex, newArgon2Salt, ...more };
    return (await from.post("/v1/auth/password-reset/confirm", body)).status;
  };
  // Signed in to another account, nobody may send secrets along, so the handler refuses before
  // anything is written.
  expect(await confirm(stranger, { vendor_keys: { openai: blob("02") } })).toBe(409);
  // Here it is the owner, but the stored openai key is missing from what they send. Setting the
  // password would lose it, so the change is refused, and the old blob is still there.
  expect(await confirm(browser, { vendor_keys: {} })).toBe(409);
  expect((await browser.get("/v1/byok/openai")).body.key_blob).toBe(blob("01"));

  expect(await confirm(browser, { vendor_keys: { openai: blob("02") } })).toBe(200);
  // Even an own change ends the browser's session, which is why it gets a 401, while the API key
  // goes on working.
  expect([(await browser.get("/v1/auth/me")).status, await tryKey()]).toEqual([401, 200]);
  // The same account from a signed-out browser: now it is a reset from outside, and the API key
  // ends too.
  expect(await confirm(cloud.browser())).toBe(200);
  expect(await tryKey()).toBe(401);
});

test("guessing a password is slowed down, and keeps nobody out of a browser that they have used", async () => {
  // Its owner hears of it once a day.
  cloud.clock.now = Date.UTC(2031, 4, 5, 12);
  const { email, authKeyHex, ...owner } = await register(cloud, "a@example.org");
  // Another spelling of the address and a browser without cookies each time: all these tries still
  // fall into one count.
  const guess = () => cloud.browser().post("/v1/auth/login", { email: "A@example.org", ...newProof() });
  // Ten wrong passwords are answered as such, and the eleventh try is refused unseen.
  for (let tries = 0; tries < 10; tries++) expect((await guess()).status).toBe(401);
  expect((await guess()).status).toBe(429);
  await owner.post("/v1/auth/logout");
  // During that pause the owner gets in, because this browser has been in the account and is
  // counted apart from strangers.
  expect((await owner.post("/v1/auth/login", { email, authKeyHex })).status).toBe(200);
  cloud.clock.now += 2 * MINUTE;
  expect((await guess()).status).toBe(401);

  // The next round ends with a longer pause. Another sender has tries of its own, as the web server names it.
  for (let tries = 0; tries < 9; tries++) await guess();
  cloud.clock.now += 2 * MINUTE;
  expect((await guess()).body.message).toBe("Too many attempts. Wait 3 minutes and try again.");
  // Of the two addresses in the header the last one counts, as the log line below shows.
  const elsewhere = cloud.browser({ "x-forwarded-for": "10.0.0.1, 192.0.2.7" });
  const signIn = () => elsewhere.post("/v1/auth/login", { email, authKeyHex });
  expect((await signIn()).status).toBe(200);
  const guessThere = () => elsewhere.post("/v1/auth/login", { email, ...newProof() });
  // Having signed in, this browser is known to the account. Without its cookies it is a stranger
  // again, and its wrong tries count for its address.
  elsewhere.cookies.clear();
  for (let tries = 0; tries < 10; tries++) await guessThere();
  // Each round of ten leaves one line in the log: two from the sender without a named address and
  // one from the other.
  expect(logged.filter((line) => line.includes("wrong passwords"))).toEqual([
    "Many wrong passwords for a@example.org from an unknown address.",
    "Many wrong passwords for a@example.org from an unknown address.",
    "Many wrong passwords for a@example.org from 192.0.2.7.",
  ]);
  const { body } = await owner.get("/v1/notifications");
  // Three rounds but a single notification, as all of them fall on the same day.
  expect(body.notifications).toMatchObject([{ title: "Somebody tries passwords for your account" }]);
  const { events } = (await owner.get("/v1/account/access-log")).body;
  expect(events).toContainEqual({ at: expect.any(String), action: "wrong-passwords" });
});

test("strangers who guess from many addresses keep nobody out who sets a new password by mail", async () => {
  const { email } = await register(cloud, "a@example.org");
  // Sixty tries over six addresses, ten from each, so no single sender goes beyond its own round.
  for (let tries = 0; tries < 60; tries++) {
    const stranger = cloud.browser({ "x-forwarded-for": `192.0.2.${tries % 6}` });
    await stranger.post("/v1/auth/login", { email, ...newProof() });
  }
  const tablet = cloud.browser({ "x-forwarded-for": "198.51.100.1" });
  const { authKeyHex, argon2Salt } = newProof();
  const signIn = async () => (await tablet.post("/v1/auth/login", { email, authKeyHex })).status;
  // The tablet has an address that nobody guessed from and is refused all the same: so many wrong
  // tries also count for the account as a whole.
  expect(await signIn()).toBe(429);
  await tablet.post("/v1/auth/password-reset/request", { email });
  const token = cloud.lastLink().split("token=")[1];
  const body = { token, newAuthKeyHex: authKeyHex, newArgon2Salt: argon2Salt };
  // Confirming makes the tablet a browser that the account knows, which takes it out of the
  // strangers' count. The next sign-in works although no time has passed.
  expect((await tablet.post("/v1/auth/password-reset/confirm", body)).status).toBe(200);
  expect(await signIn()).toBe(200);
});

test("who has tried many passwords in their own browser gets in there with a new one", async () => {
  const { email, ...owner } = await register(cloud, "a@example.org");
  // These tries come from a browser that the account knows. It has a count of its own, which fills
  // up after ten as well.
  for (let tries = 0; tries < 10; tries++) await owner.post("/v1/auth/login", { email, ...newProof() });
  const { authKeyHex, argon2Salt: newArgon2Salt } = newProof();
  const signIn = async () => (await owner.post("/v1/auth/login", { email, authKeyHex })).status;
  expect(await signIn()).toBe(429);
  await owner.post("/v1/auth/password-reset/request", { email });
  const body = { token: cloud.lastLink().split("token=")[1], newAuthKeyHex: authKeyHex, newArgon2Salt };
  // Setting the new password also clears the count of this browser. Otherwise the pause would
  // still refuse the right password.
  await owner.post("/v1/auth/password-reset/confirm", body);
  expect(await signIn()).toBe(200);
});

test("signing in through another provider binds the trip to the browser and the address to its owner", async () => {
  // The cloud from beforeEach has no provider set up. It is closed and replaced, and afterEach
  // then closes the new one.
  await cloud.close();
  cloud = startTestCloud({ env: { CORVANE_GITHUB_CLIENT_ID: "id", CORVANE_GITHUB_CLIENT_SECRET: "secret" } });
  // What the provider says about the person. The stub reads both at each request, so changing them
  // makes the next sign-in come from somebody else or from another address.
  let [id, email] = [1, "new@example.org"];
  // Answers by exact URL: the token, the list of addresses, the profile. No request leaves the
  // test.
  vi.spyOn(globalThis, "fetch").mockImplementation(async (input) =>
    Response.json(
      {
        "https://github.com/login/oauth/access_token": { access_token: "t" },
        "https://api.github.com/user/emails": [{ email, primary: true, verified: true }],
        "https://api.github.com/user": { id, name: "New" },
      }[String(input)],
    ),
  );
  // The first browser begins the trip and the second brings back the state. By default they are
  // one and the same.
  const signIn = async (browser = cloud.browser(), exchanging = browser) => {
    const there = new URL((await browser.get("/v1/oauth/github")).headers.get("location") ?? "");
    const state = there.searchParams.get("state");
    return exchanging.post("/v1/oauth/exchange", { code: "c", state });
  };
  // The cloud is still empty, so this first account needs no invitation.
  expect((await signIn()).body).toMatchObject({
    isNewUser: true,
    user: { name: "New", has_password: false },
  });
  expect((await signIn()).body.isNewUser).toBe(false);
  // The state is real, but it comes back from a browser that did not begin the trip.
  expect((await signIn(cloud.browser(), cloud.browser())).body.error).toBe("invalid_state");
  // Same id, other address: the person is found by the provider's id, and the account keeps the
  // address that it had.
  email = "moved@example.org";
  expect((await signIn()).body.user.email).toBe("new@example.org");
  // The reverse case: a new id with a known address does not open the account that has this
  // address.
  id = 2;
  email = "new@example.org";
  expect((await signIn()).body.error, "a successor with the same address").toBe("account_of_another_person");
  // A password account with the same address is not handed to somebody who comes through the
  // provider either.
  await register(cloud, "with-password@example.org");
  email = "with-password@example.org";
  expect((await signIn()).body.error).toBe("account_exists_password");
  // Nobody has this address yet, so it would be a new account, and by now those need an
  // invitation.
  email = "stranger@example.org";
  expect((await signIn()).body.error).toBe("invite_required");

  // Only GitHub has been configured. The trip to Google leads straight back with parameters, and
  // exchanging these gives a message that the user can read.
  const google = cloud.browser();
  const back = new URL((await google.get("/v1/oauth/google")).headers.get("location") ?? "");
  const refused = await google.post("/v1/oauth/exchange", Object.fromEntries(back.searchParams));
  expect(refused.body.message).toContain("Google is not set up");
});
