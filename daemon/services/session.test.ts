/*
 * Checks how a session renews, drops and restores its sign-in, against an in-memory keystore and a
 * fake service passed in as `fetch`. Each test first puts a stored session into the keystore under
 * "session", or holds it back, and then creates the session that has to find it there. The fake
 * services decide by the bearer token whether to answer 200 or 401, so a wrong or repeated renewal
 * shows in the answers or in what they recorded. Several tests depend on order: what happens while
 * a request or a keystore read is still pending is the very thing they check.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createInMemoryKeystore, keyringLocked } from "#node/keystore.ts";
import { createSession } from "./session.ts";

/** A service whose access tokens have all run out but the newest one. */
async function signedIn() {
  const secrets = createInMemoryKeystore();
  await secrets.setSecret(
    "session",
    JSON.stringify({ origin: "https://a.example", accessToken: "access 0", refreshToken: "refresh 0" }),
  );
  let renewals = 0;
  const answer = (status: number, body: object = {}) => new Response(JSON.stringify(body), { status });
  const session = createSession({
    secrets,
    log: () => {},
    fetch: async (url, init) => {
      // Every answer takes 5 ms, so that calls made together overlap and a test can step in
      // between a refusal and the renewal's reply.
      await new Promise((resolve) => setTimeout(resolve, 5));
      if (String(url).endsWith("/refresh")) {
        renewals++;
        return answer(200, { accessToken: `access ${renewals}`, refreshToken: `refresh ${renewals}` });
      }
      const { authorization } = (init?.headers ?? {}) as Record<string, string>;
      // Before the first renewal every token is refused, also the stored "access 0". Afterwards
      // only the newest passes, so a second renewal would make the first one's token worthless.
      return answer(renewals > 0 && authorization === `Bearer access ${renewals}` ? 200 : 401);
    },
  });
  return { session, secrets, renewals: () => renewals };
}

test("access that has run out is renewed once for all who need it", async () => {
  const { session, renewals } = await signedIn();
  const answers = await Promise.all(["/a", "/b", "/c"].map((path) => session.cloud(path)));
  expect(answers.map(({ status }) => status)).toEqual([200, 200, 200]);
  // All three calls are refused with "access 0". If each renewed for itself, this would be 3.
  expect(renewals()).toBe(1);
});

test("who signs out during a renewal stays signed out", async () => {
  const { session, secrets } = await signedIn();
  const asked = session.cloud("/a");
  // The refusal comes after about 5 ms and the renewal's reply after about 10, so at 8 ms the
  // sign-out falls between them.
  await new Promise((resolve) => setTimeout(resolve, 8));
  await session.signOut();
  await asked;
  expect(await session.status()).toMatchObject({ authenticated: false });
  // The late reply carries new tokens. Were they stored, the user would be signed in again after
  // the next start.
  expect(await secrets.getSecret("session")).toBeNull();
});

test("what was refused to one account is not sent again in the name of the next", async () => {
  const origin = "https://a.example";
  const secrets = createInMemoryKeystore();
  await secrets.setSecret("session", JSON.stringify({ origin, accessToken: "ada", refreshToken: null }));
  const senders: unknown[] = [];
  const session = createSession({
    secrets,
    log: () => {},
    async fetch(url, init) {
      if (!String(url).endsWith("/projects")) return new Response("{}");
      senders.push(new Headers(init?.headers).get("authorization"));
      // The account changes while the first one's request is still unanswered, and only then comes
      // the 401.
      await session.signOut();
      const { port, nonce } = await session.startFlow(origin);
      const body = JSON.stringify({ nonce, accessToken: "ben" });
      // Inside this method the plain name `fetch` means the global function, not the method
      // itself, so this really posts to the local port of the sign-in flow.
      await fetch(`http://127.0.0.1:${port}/callback`, { method: "POST", headers: { origin }, body });
      return new Response("{}", { status: 401 });
    },
  });
  await session.cloud("/v1/projects", { method: "POST" });
  // A retry after the 401 would add "Bearer ben" here, and so create Ada's project in Ben's
  // account.
  expect(senders).toEqual(["Bearer ada"]);
});

// Each row holds the origin of the stored sign-in, the window's origin, and the one address that
// may be asked, or undefined where the sign-in must not count. In the last row two local ports
// pass as the same service, and the window's port is the one asked.
test.each([
  ["https://team.example", "https://team.example", "https://team.example/api/v1/auth/me"],
  ["https://team.example", "https://other.example", undefined],
  ["http://127.0.0.1:4000", "https://team.example", undefined],
  ["http://127.0.0.1:4000", "http://127.0.0.1:4001", "http://127.0.0.1:4001/api/v1/auth/me"],
])(
  "a sign-in at %s holds for a window of %s only where that is the same service",
  async (at, origin, asked) => {
    const secrets = createInMemoryKeystore();
    await secrets.setSecret(
      "session",
      JSON.stringify({ origin: at, accessToken: "ada", refreshToken: null }),
    );
    const urls: string[] = [];
    const session = createSession({
      secrets,
      log: () => {},
      origin,
      fetch: async (url) => {
        urls.push(String(url));
        return new Response("{}");
      },
    });
    expect(await session.access()).toBe(asked && "ada");
    expect(await session.status()).toMatchObject({ authenticated: asked !== undefined });
    // With a foreign origin nothing may be sent at all, since a request would hand it the token.
    expect(urls).toEqual(asked ? [asked] : []);
  },
);

test("a keyring that is opened later gives the session back", async () => {
  const secrets = createInMemoryKeystore();
  await secrets.setSecret("session", JSON.stringify({ origin: "https://a.example", accessToken: "ada" }));
  let isLocked = true;
  const session = createSession({
    secrets: {
      ...secrets,
      getSecret: (account) => (isLocked ? Promise.reject(keyringLocked()) : secrets.getSecret(account)),
    },
    log: () => {},
  });
  expect(await session.status()).toMatchObject({ authenticated: false });
  // A keystore that can't be read says nothing about whether a session is stored, so this must not
  // pass for a sign-out.
  expect(session.isSignedOut()).toBe(false);
  isLocked = false;
  expect(await session.status()).toMatchObject({ authenticated: true, persistence: "secure-store" });
});

test("while the keyring asks for its password, nobody counts as signed out", async () => {
  let unlock = (_: string | null) => {};
  // The executor runs at once, so `unlock` is already the real resolver before the session is
  // created.
  const kept = new Promise<string | null>((resolve) => {
    unlock = resolve;
  });
  const session = createSession({
    secrets: { ...createInMemoryKeystore(), getSecret: () => kept },
    log: () => {},
  });
  expect(await session.status()).toMatchObject({ authenticated: false, isRestoring: true });
  unlock(JSON.stringify({ origin: "https://a.example", accessToken: "ada" }));
  // `toEqual` compares the whole object, so a remaining `isRestoring: true` would fail here.
  expect(await session.status()).toEqual({
    authenticated: true,
    flowActive: false,
    persistence: "secure-store",
  });
});

test("whoever can't renew access is handed none that has run out", async () => {
  // Only the date is faked. Real timers go on, so nothing that waits for one gets stuck.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const start = Date.UTC(2027, 0, 1);
  vi.setSystemTime(start);
  const secrets = createInMemoryKeystore();
  const stored = { origin: "https://a.example", accessToken: "access 0", refreshToken: "refresh" };
  await secrets.setSecret("session", JSON.stringify(stored));
  // An hour each. The first one is half a minute old.
  const ends = new Map([["access 0", start + 3_570_000]]);
  const isTaken = (token = "") => Date.now() < (ends.get(token) ?? 0);
  const session = createSession({
    secrets,
    log: () => {},
    fetch: async (url, init) => {
      const token = new Headers(init?.headers).get("authorization")?.slice("Bearer ".length);
      if (!String(url).endsWith("/refresh"))
        return new Response("{}", { status: isTaken(token) ? 200 : 401 });
      // The map starts with one entry, so the first renewal gives "access 1", and every new entry
      // moves the number on.
      const accessToken = `access ${ends.size}`;
      ends.set(accessToken, Date.now() + 3_600_000);
      return new Response(JSON.stringify({ accessToken }));
    },
  });
  const refused: number[] = [];
  // Two hours in steps of 30 seconds need at least two renewals: the first token ends at second
  // 3,570, and one fetched even then ends at 7,170.
  for (let second = 0; second <= 7_200; second += 30) {
    vi.setSystemTime(start + second * 1_000);
    if (!isTaken(await session.access())) refused.push(second);
  }
  expect(refused).toEqual([]);
});
