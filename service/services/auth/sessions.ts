/**
 * Who is signed in where. A browser holds its two tokens in cookies that live equally long; a desktop holds a
 * short-lived one and renews it. Only hashes of them are stored.
 */
import { randomUUID } from "node:crypto";
import { migrate } from "#node/database.ts";
import { noteUse } from "#node/errors.ts";
import type { ServiceContext } from "../../context.ts";
import { refuse } from "../../errors.ts";
import { createDiskReserve } from "../diskReserve.ts";
import { hashToken, newToken } from "./tokens.ts";

export interface Session {
  readonly id: string;
  readonly account_id: string;
  readonly name: string;
  readonly platform: string;
  readonly created_at: number;
  readonly last_seen_at: number;
  readonly remembered: 0 | 1;
  readonly was_used: 0 | 1;
}

export interface Device {
  readonly name: string;
  readonly platform: string;
  readonly remembered: boolean;
  /** Names the sign-in flow that the session is for. The unused session of an earlier attempt ends: its tokens never arrived. */
  readonly flow?: string;
  /** Names the browser, which has one session for each account: a new sign-in goes on with it, under new tokens. */
  readonly browser?: string;
}

export interface Grant {
  readonly accessToken: string;
  readonly refreshToken: string;
  readonly remembered: boolean;
}

/** The latest ones of an account. */
const KNOWN_BROWSERS = 50;
/** An account's browsers, desktops, API keys and programs, of each kind. The oldest make room for new ones. */
const MOST_OF_PLATFORM = 1_000;

const APPLICATION_KEY = "application-key";
export const APPLICATION_KEY_PREFIX = "dw_";
const NEVER = Number.MAX_SAFE_INTEGER;

/**
 * A program that its user let in at its sign-in. Its tokens are of kinds of their own, so that only the endpoints for
 * programs take them.
 */
const PROGRAM = "program";
const tokenKind = (platform: string, kind: "access" | "refresh") =>
  platform === PROGRAM ? `${PROGRAM}-${kind}` : kind;

export const isApplicationKey = ({ platform }: Session): boolean => platform === APPLICATION_KEY;

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/** Requests that were on their way while the tokens changed, and an answer that got lost. */
const GRACE = MINUTE;
/** A program's spent token that comes again tells of a theft. */
const SPENT_KEPT = 7 * DAY;

const lifetimeOf = ({ platform, remembered }: Pick<Session, "platform" | "remembered">) => {
  if (platform === "desktop" || platform === PROGRAM) return { access: 60 * MINUTE, refresh: 90 * DAY };
  const both = remembered ? 30 * DAY : DAY;
  return { access: both, refresh: both };
};

export function createSessions({ db, now, use }: ServiceContext) {
  const reserve = use(createDiskReserve);
  migrate(db, "sessions", [
    `CREATE TABLE IF NOT EXISTS sessions (
    id TEXT PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, name TEXT NOT NULL,
    platform TEXT NOT NULL, created_at INTEGER NOT NULL, last_seen_at INTEGER NOT NULL, remembered INTEGER NOT NULL,
    flow TEXT UNIQUE
  ) STRICT;
  CREATE INDEX IF NOT EXISTS sessions_by_account ON sessions (account_id);
  CREATE TABLE IF NOT EXISTS session_tokens (
    hash TEXT PRIMARY KEY, session_id TEXT NOT NULL REFERENCES sessions ON DELETE CASCADE, kind TEXT NOT NULL,
    expires_at INTEGER NOT NULL
  ) STRICT;
  CREATE INDEX IF NOT EXISTS session_tokens_by_session ON session_tokens (session_id)`,
    "ALTER TABLE sessions ADD COLUMN was_used INTEGER NOT NULL DEFAULT 1",
    "ALTER TABLE sessions ADD COLUMN browser TEXT",
    // Outlives the sessions: see `knowsBrowser`.
    `CREATE TABLE known_browsers (
      key INTEGER PRIMARY KEY, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, browser TEXT NOT NULL,
      UNIQUE (account_id, browser)
    ) STRICT`,
    // The hash of the token that was exchanged for this one.
    "ALTER TABLE session_tokens ADD COLUMN renews TEXT",
  ]);

  const insert =
    db.prepare(`INSERT INTO sessions (id, account_id, name, platform, created_at, last_seen_at, remembered, flow, browser, was_used)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 0)`);
  const goOnInBrowser = db
    .prepare<[string, number, 0 | 1, string, string | null], string>(
      "UPDATE sessions SET name = ?, last_seen_at = ?, remembered = ? WHERE account_id = ? AND browser = ? RETURNING id",
    )
    .pluck();
  const dropTokens = db.prepare("DELETE FROM session_tokens WHERE session_id = ?");
  const endUnusedFlow = db.prepare("DELETE FROM sessions WHERE flow = ? AND was_used = 0");
  const ofFlow = db.prepare("SELECT 1 FROM sessions WHERE flow = ?");
  const markUsed = db.prepare("UPDATE sessions SET was_used = 1 WHERE id = ?");
  const hashBrowser = (accountId: string, browser: string) => hashToken(`${accountId} ${browser}`);
  const isKnown = db.prepare("SELECT 1 FROM known_browsers WHERE account_id = ? AND browser = ?");
  const addKnown = db.prepare("INSERT OR REPLACE INTO known_browsers (account_id, browser) VALUES (?, ?)");
  const trimKnown = db.prepare(
    `DELETE FROM known_browsers WHERE account_id = $id AND key <= (
       SELECT key FROM known_browsers WHERE account_id = $id ORDER BY key DESC LIMIT 1 OFFSET ${KNOWN_BROWSERS}
     )`,
  );
  const find = db.prepare<[string, string, number], Session>(
    `SELECT sessions.* FROM session_tokens JOIN sessions ON id = session_id
     WHERE hash = ? AND kind = ? AND expires_at > ?`,
  );
  const lasting = db.prepare("SELECT 1 FROM session_tokens WHERE session_id = ? AND expires_at > ?");
  const addToken = db.prepare("INSERT INTO session_tokens VALUES (?, ?, ?, ?, ?)");
  const retire = db.prepare("UPDATE session_tokens SET expires_at = min(expires_at, ?) WHERE session_id = ?");
  /**
   * Whoever brings a token has got it, and needs no other than those that it is exchanged for. One that was issued beside it
   * went astray, or to a thief.
   */
  const retireOthers = db.prepare(
    `UPDATE session_tokens SET expires_at = min(expires_at, $until)
     WHERE session_id = $id AND hash <> $hash AND renews IS NOT $hash`,
  );
  // A desktop that is always on gets new ones each hour, for years.
  const dropOld = db.prepare("DELETE FROM session_tokens WHERE session_id = ? AND expires_at < ?");
  const clean = db.prepare(
    "DELETE FROM sessions WHERE NOT EXISTS (SELECT 1 FROM session_tokens WHERE session_id = id AND expires_at > ?)",
  );
  /** Each sign-in looks through all of them for those that have expired. */
  const trim = db.prepare(
    `DELETE FROM sessions WHERE account_id = $accountId AND platform = $platform AND rowid <= (
       SELECT rowid FROM sessions WHERE account_id = $accountId AND platform = $platform
       ORDER BY rowid DESC LIMIT 1 OFFSET ${MOST_OF_PLATFORM}
     )`,
  );
  const seen = db.prepare("UPDATE sessions SET last_seen_at = ? WHERE id = ?");
  const setDesktopName = db.prepare("UPDATE sessions SET name = ? WHERE id = ? AND platform = 'desktop'");
  const extend = db.prepare(
    "UPDATE session_tokens SET expires_at = ? WHERE session_id = ? AND expires_at > ?",
  );
  const end = db.prepare("DELETE FROM sessions WHERE id = ? AND account_id = ?");

  function rememberBrowser(accountId: string, browser: string): void {
    addKnown.run(accountId, hashBrowser(accountId, browser));
    trimKnown.run({ id: accountId });
  }

  /** With the token that was `brought`, that one holds until one of the new ones is brought in its turn. */
  const issue = db.transaction(
    (session: Pick<Session, "id" | "platform" | "remembered">, brought?: string): Grant => {
      const { access, refresh } = lifetimeOf(session);
      const [accessToken, refreshToken] = [newToken(), newToken()];
      const renews = brought === undefined ? null : hashToken(brought);
      dropOld.run(session.id, now() - SPENT_KEPT);
      const until = now() + GRACE;
      if (renews === null) retire.run(until, session.id);
      else retireOthers.run({ until, id: session.id, hash: renews });
      const kindOf = (kind: "access" | "refresh") => tokenKind(session.platform, kind);
      addToken.run(hashToken(accessToken), session.id, kindOf("access"), now() + access, renews);
      addToken.run(hashToken(refreshToken), session.id, kindOf("refresh"), now() + refresh, renews);
      return { accessToken, refreshToken, remembered: session.remembered === 1 };
    },
  );

  const start = db.transaction((accountId: string, device: Device): Grant => {
    const { name, platform, flow, browser } = device;
    const session = { id: randomUUID(), platform, remembered: device.remembered ? 1 : 0 } as const;
    const flowHash = flow === undefined ? null : hashToken(`${accountId} ${flow}`);
    clean.run(now());
    endUnusedFlow.run(flowHash);
    if (ofFlow.get(flowHash))
      throw refuse(
        409,
        "already_authorized",
        "Corvane Desktop is signed in already. You can close this tab.",
      );
    const browserHash = browser === undefined ? null : hashBrowser(accountId, browser);
    if (browser !== undefined) rememberBrowser(accountId, browser);
    // Another tab may wait for an answer, whose line is cut as soon as its session has ended.
    const earlier = goOnInBrowser.get(name, now(), session.remembered, accountId, browserHash);
    if (earlier !== undefined) {
      dropTokens.run(earlier);
      return issue({ ...session, id: earlier });
    }
    insert.run(
      session.id,
      accountId,
      name,
      platform,
      now(),
      now(),
      session.remembered,
      flowHash,
      browserHash,
    );
    trim.run({ accountId, platform });
    return issue(session);
  });

  /** What programs have just got, by the hash of the refresh token that they brought. In the memory alone. */
  const renewals = new Map<string, { readonly grant: Grant; readonly until: number }>();

  function startNameless(accountId: string, platform: string): string {
    const id = randomUUID();
    db.prepare(
      "INSERT INTO sessions (id, account_id, name, platform, created_at, last_seen_at, remembered) VALUES (?, ?, '', ?, ?, ?, 0)",
    ).run(id, accountId, platform, now(), now());
    trim.run({ accountId, platform });
    return id;
  }

  return {
    start: (accountId: string, device: Device): Grant => reserve.spend(() => start(accountId, device)),

    /** A session whose one token is an API key. It is never renewed, and is no device. Answers its id. */
    startForKey(accountId: string, key: string, expiresAt: number | null): string {
      const id = startNameless(accountId, APPLICATION_KEY);
      addToken.run(hashToken(key), id, "access", expiresAt ?? NEVER, null);
      return id;
    },

    startForProgram(accountId: string): Grant & { id: string } {
      const id = startNameless(accountId, PROGRAM);
      return { id, ...issue({ id, platform: PROGRAM, remembered: 0 }) };
    },

    findProgram(accessToken: string): Session | undefined {
      const session = find.get(hashToken(accessToken), tokenKind(PROGRAM, "access"), now());
      if (session) noteUse(() => seen.run(now(), session.id));
      return session;
    },

    /** A token that was exchanged a while ago and comes again has been stolen, from the program or by it: both lose access. */
    findProgramByRefresh(refreshToken: string): Session | undefined {
      const [hash, kind] = [hashToken(refreshToken), tokenKind(PROGRAM, "refresh")];
      const session = find.get(hash, kind, now());
      const spent = session ? undefined : find.get(hash, kind, 0);
      if (spent) end.run(spent.id, spent.account_id);
      return session;
    },

    /**
     * Several calls or windows of a program find its token expired at the same moment, and bring the same one. All get
     * the same answer: a second one would end the first, whose holder would then pass for a thief.
     */
    renewProgram(session: Session, refreshToken: string): Grant {
      for (const [hash, { until }] of renewals) if (until <= now()) renewals.delete(hash);
      const hash = hashToken(refreshToken);
      const known = renewals.get(hash);
      if (known) return known.grant;
      const grant = reserve.spend(() => issue(session));
      renewals.set(hash, { grant, until: now() + GRACE });
      return grant;
    },

    /** The session of an access token. Using a browser's session keeps it alive. */
    find(accessToken: string): Session | undefined {
      const session = find.get(hashToken(accessToken), "access", now());
      if (!session) return undefined;
      noteUse(() => {
        if (session.was_used === 0) markUsed.run(session.id);
        // The first use of an API key counts at once: its owner looks whether it works.
        const isNew = isApplicationKey(session) && session.last_seen_at === session.created_at;
        if (!isNew && now() - session.last_seen_at <= MINUTE) return;
        seen.run(now(), session.id);
        if (session.platform !== "desktop" && !isApplicationKey(session))
          extend.run(now() + lifetimeOf(session).refresh, session.id, now() + GRACE);
      });
      return session;
    },

    /** Whether the account has signed in with this browser before. */
    knowsBrowser: (accountId: string, browser: string): boolean =>
      isKnown.get(accountId, hashBrowser(accountId, browser)) !== undefined,

    /** As a sign-in does, for an owner who has shown otherwise that the account is theirs. */
    rememberBrowser,

    forgetBrowsers: (accountId: string): void =>
      void db.prepare("DELETE FROM known_browsers WHERE account_id = ?").run(accountId),

    isOpen: (id: string): boolean => lasting.get(id, now()) !== undefined,

    findByRefresh: (refreshToken: string) => find.get(hashToken(refreshToken), "refresh", now()),

    renew(refreshToken: string): Grant | undefined {
      const session = find.get(hashToken(refreshToken), "refresh", now());
      // The answer is lost where the line breaks or the lid closes, and the computer may come back a day later: it would be
      // signed out, and what waits there for the account would never get there.
      const brought = session?.platform === "desktop" ? refreshToken : undefined;
      return session && reserve.spend(() => issue(session, brought));
    },

    /** Whoever has lost one of several computers looks for it in the list. */
    nameDesktop(id: string, computer: string): void {
      setDesktopName.run(`Corvane Desktop on ${computer}`, id);
    },

    list: (accountId: string) =>
      db
        .prepare<[string], Session>("SELECT * FROM sessions WHERE account_id = ? ORDER BY last_seen_at DESC")
        .all(accountId)
        .filter(({ platform }) => platform !== APPLICATION_KEY && platform !== PROGRAM),

    end: (accountId: string, id: string): boolean => end.run(id, accountId).changes > 0,
    /** Signs out every browser and desktop. Application keys and programs that were let in stay. */
    endDevices: (accountId: string) =>
      void db
        .prepare("DELETE FROM sessions WHERE account_id = ? AND platform NOT IN (?, ?)")
        .run(accountId, APPLICATION_KEY, PROGRAM),
    endAll: (accountId: string) =>
      void db.prepare("DELETE FROM sessions WHERE account_id = ?").run(accountId),
  };
}
