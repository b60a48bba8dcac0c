/** A service with an empty database for tests, and browsers that keep its cookies. */
import { randomBytes } from "node:crypto";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import type { Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { openDatabase } from "#node/database.ts";
import { createCloud } from "../app.ts";
import type { ServiceOptions } from "../context.ts";
import { listen } from "../listen.ts";
import { createInvitations } from "../services/auth/invitations.ts";
import { createMailbox } from "../services/mailbox.ts";

export const WEB = "http://127.0.0.1:4000";
export const FRAMED = "https://web.corvane.example";

export interface Reply {
  readonly status: number;
  /** Whatever the service sent; tests look at what they expect. */
  readonly body: ReturnType<JSON["parse"]>;
  readonly text: string;
  readonly headers: Headers;
}

/** What a service's first start writes takes longer than most tests, so it is made once and copied. */
let firstStart: ReadonlyMap<string, Buffer> | undefined;

function makeFirstStart(): ReadonlyMap<string, Buffer> {
  const { db, folder, close } = startTestCloud({}, new Map());
  const files = new Map([
    ["cloud.sqlite", db.serialize()],
    ["master.key", readFileSync(join(folder, "master.key"))],
  ]);
  void close();
  return files;
}

export function startTestCloud(options: Partial<ServiceOptions> = {}, files = firstStart) {
  if (!files) files = firstStart = makeFirstStart();
  const folder = mkdtempSync(join(tmpdir(), "corvane-cloud-"));
  for (const [name, content] of files) writeFileSync(join(folder, name), content, { mode: 0o600 });
  writeFileSync(join(folder, "index.html"), "<title>The web app</title>");
  writeFileSync(join(folder, "tester-supplement-v1.1.html"), "<p>The agreement</p>");
  const clock = { now: Date.now() };
  const db = openDatabase(folder, "cloud.sqlite");
  // No test's data must outlast a power failure.
  db.pragma("synchronous = OFF");
  const cloud = createCloud({
    db,
    webOrigin: WEB,
    // Nothing answers there: a test must not find the models of the computer that it runs on.
    vendorOrigins: { ollama: "http://127.0.0.1:9" },
    webFolder: folder,
    desktopOrigins: [FRAMED],
    now: () => clock.now,
    sentenceModel: { embed: async () => undefined, close() {} },
    ...options,
  });

  function browser(headers: Record<string, string> = {}) {
    const cookies = new Map<string, string>();
    const cookieHeader = () => [...cookies].map(([name, value]) => `${name}=${value}`).join("; ");
    async function send(method: string, path: string, body?: unknown, more: Record<string, string> = {}) {
      const reply = await cloud.request(`${WEB}/api${path}`, {
        method,
        headers: {
          ...(body === undefined ? {} : { "content-type": "application/json" }),
          cookie: cookieHeader(),
          ...headers,
          ...more,
        },
        ...(body !== undefined && { body: JSON.stringify(body) }),
      });
      for (const cookie of reply.headers.getSetCookie()) {
        const [, name = "", value = ""] = /^([^=]+)=([^;]*)/.exec(cookie) ?? [];
        if (value === "" || /Max-Age=0/i.test(cookie)) cookies.delete(name);
        else cookies.set(name, value);
      }
      const text = await reply.text();
      const isJson = reply.headers.get("content-type")?.includes("application/json");
      return {
        status: reply.status,
        body: isJson ? JSON.parse(text) : {},
        text,
        headers: reply.headers,
      } as Reply;
    }
    return {
      cookies,
      cookieHeader,
      send,
      get: (path: string) => send("GET", path),
      post: (path: string, body: unknown = {}) => send("POST", path, body),
      put: (path: string, body: unknown = {}) => send("PUT", path, body),
      patch: (path: string, body: unknown = {}) => send("PATCH", path, body),
      delete: (path: string, body?: unknown) => send("DELETE", path, body),
    };
  }

  const servers: Server[] = [];
  /** A way to the service for one computer's daemon, which the test can cut and mend. */
  async function openLine() {
    const server = listen(cloud, 0, { sharesGlobals: true });
    servers.push(server);
    await once(server, "listening");
    const { port } = server.address() as AddressInfo;
    return {
      origin: `http://127.0.0.1:${port}`,
      cut: () => server.close().closeAllConnections(),
      mend: () => once(server.listen(port, "127.0.0.1"), "listening"),
    };
  }

  return {
    ...cloud,
    openLine,
    clock,
    /** Where the database and the key file lie. */
    folder,
    browser,
    /** The path and token of the last mail's link. */
    lastLink: () => cloud.use(createMailbox).list()[0]?.path ?? "",
    async close() {
      await cloud.close();
      await Promise.all(
        servers.map((server) => new Promise((closed) => server.close(closed).closeAllConnections())),
      );
      db.close();
      rmSync(folder, { recursive: true });
    },
  };
}

export type TestCloud = ReturnType<typeof startTestCloud>;

/** What a browser makes of a password. */
export const newProof = () => ({
  authKeyHex: randomBytes(32).toString("hex"),
  argon2Salt: randomBytes(16).toString("base64"),
});

/** A signed-in browser of a new, invited account. */
export async function register(cloud: TestCloud, email: string, proof = newProof()) {
  const invitations = cloud.use(createInvitations);
  if (invitations.areNeeded()) invitations.invite(email);
  const invitation = invitations.linkFor(email).split("=")[1];
  const browser = cloud.browser();
  const { body } = await browser.post("/v1/auth/register", {
    email,
    ...proof,
    deviceName: "Test",
    invitation,
  });
  return { ...browser, email, ...proof, id: String(body.user?.id) };
}

export type TestAccount = Awaited<ReturnType<typeof register>>;

/** What the sign-in page hands to a desktop. */
export async function desktopTokens(browser: TestAccount) {
  const { body } = await browser.post("/v1/auth/issue-tray-token", { nonce: randomBytes(8).toString("hex") });
  return body as { accessToken: string; refreshToken: string };
}
