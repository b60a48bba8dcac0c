/** An operator removes somebody who leaves, by a command that reaches the running service. */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { PassThrough } from "node:stream";
import { type TOTP, URI } from "otpauth";
import { expect, onTestFinished, test } from "vitest";
import { confirmRemoval, openControl, sendCommand } from "./control.ts";
import { createAccounts } from "./services/accounts.ts";
import { createLostFactor } from "./services/auth/lostFactor.ts";
import { createDeparture } from "./services/departure.ts";
import { createNotifications } from "./services/notifications/notifications.ts";
import { createAccountPeople } from "./services/people.ts";
import { newProof, register, startTestCloud, WEB } from "./testing/testCloud.ts";

test("a removal cuts the answers and streams that are still running, and ends what a restored backup brings back", async () => {
  const webOrigin = "https://corvane.example.org";
  const cloud = startTestCloud({ webOrigin });
  onTestFinished(() => cloud.close());
  cloud.use(createAccounts).create({ email: "ada@example.org" });
  const eve = await register(cloud, "eve@example.org");
  const { origin } = await cloud.openLine();
  const { key } = (await eve.post("/v1/api-keys", { label: "Program" })).body;
  const stream = await fetch(`${origin}/v1/notifications/stream`, {
    headers: { authorization: `Bearer ${key}` },
  });
  expect(stream.status).toBe(200);
  // Taken before the removal, so this copy still holds eve's account and her key.
  const backup = cloud.db.serialize();

  await cloud.use(createDeparture).remove(eve.email);
  // `terminated` is how `fetch` reports a connection cut in the middle of a body. A stream that
  // ended in order would resolve here instead.
  await expect(stream.text()).rejects.toThrow("terminated");

  // Read after the removal, unlike the backup: the old database knows nothing of it, so what
  // `repeatAll` goes by has to come from beside it.
  const files = ["master.key", "removed"].map(
    (name) => [name, readFileSync(join(cloud.folder, name))] as const,
  );
  const restored = startTestCloud({ webOrigin }, new Map([["cloud.sqlite", backup], ...files]));
  onTestFinished(() => restored.close());
  const ask = () => restored.request(`${WEB}/v1/models`, { headers: { authorization: `Bearer ${key}` } });
  // Shows that the 401 below comes from `repeatAll`, and not from a restored service that wouldn't
  // know the key anyway.
  expect((await ask()).status, "the backup has the key").toBe(200);
  restored.use(createDeparture).repeatAll();
  expect((await ask()).status).toBe(401);
});

test("a full disk ends no removal before all of a long conversation is deleted", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  await register(cloud, "ada@example.org");
  const eve = await register(cloud, "eve@example.org");
  const { remove } = cloud.use(createDeparture);
  const blob = "geese".repeat(500_000);
  await eve.post("/v1/sync/upload", {
    conversationId: "long",
    tool: "dw-web",
    title: "Geese",
    blob,
    encrypted: true,
  });
  const countPieces = () => cloud.db.prepare("SELECT count(*) FROM conversation_pieces").pluck().get();
  expect(countPieces()).toBeGreaterThan(1);

  // Infinity less one is still Infinity, so every deletion of a piece fails until a number is set.
  let failures = Number.POSITIVE_INFINITY;
  cloud.db.function("write_to_disk", () => {
    if (failures-- > 0) throw Object.assign(new Error("database or disk is full"), { code: "SQLITE_FULL" });
    return null;
  });
  // The trigger runs before each piece is deleted, and the error thrown in its function makes that
  // `DELETE` fail as on a full disk. Being temporary, it exists for this connection alone.
  cloud.db.exec(`CREATE TEMP TRIGGER full_disk BEFORE DELETE ON conversation_pieces
    BEGIN SELECT write_to_disk(); END`);
  await expect(remove(eve.email)).rejects.toThrow("give this command again");
  // A removal that broke off keeps the address blocked, so nobody starts afresh while old data is
  // still there.
  expect(() => cloud.use(createAccounts).create(eve)).toThrow("is still being deleted");

  writeFileSync(join(cloud.folder, "reserve"), "Room for signing in");
  // One failure is left: 1 > 0 throws, then 0 > 0 lets the later deletions pass. The removal must
  // therefore get over a full disk within a single call.
  failures = 1;
  expect(await remove(eve.email)).toContain("eve@example.org is removed.");
  expect(countPieces()).toBe(0);
});

test("whoever is removed is shut out at once, and the operator reads what ended and who has the rest", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const [guest, ada, ben] = [
    await register(cloud, "guest@example.org"),
    await register(cloud, "ada@example.org"),
    await register(cloud, "ben@example.org"),
  ];
  const { members, boardParticipants } = cloud.use(createAccountPeople);
  // A line break and the escape sequence that clears a terminal. Both control characters together
  // become one space, so "Farm [2J" is expected in the operator's lines and also in the
  // notification, which doesn't pass through `sendCommand`.
  const { team } = (await ada.post("/v1/teams", { name: "Farm\n\u001b[2J" })).body;
  const { id: board } = (await ada.post("/v1/whiteboards", { title: "Secret plans" })).body;
  for (const [account, role, boardRole] of [
    [guest, "guest", "viewer"],
    [ben, "member", "editor"],
  ] as const) {
    // The guest is added before ben, yet ben gets both the team and the board: coming first
    // doesn't decide who inherits.
    members.add(team.id, account.id, role);
    boardParticipants.add(board, account.id, { role: boardRole });
  }
  await ada.put(`/v1/teams/${team.id}/locked-fields`, { max_tokens: 1 });
  const { key } = (await ada.post("/v1/api-keys", { label: "Editor" })).body;
  expect(key).toMatch(/^dw_/);

  const close = await openControl(cloud.folder, { remove: cloud.use(createDeparture).remove });
  onTestFinished(close);
  // The address is typed with a capital and still finds the account. The board's title must not
  // show up: the operator reads only "A whiteboard".
  expect(await sendCommand(cloud.folder, "remove", "Ada@example.org")).toEqual([
    "ada@example.org is removed.",
    "Ended: 1 sign-in, 1 API key or program.",
    '"Farm [2J", with its locked settings, now belongs to ben@example.org.',
    "A whiteboard now belongs to ben@example.org.",
    "What they have written in rooms, tasks and groups, and into teams' memory and instructions, stays there without their name.",
  ]);
  expect(cloud.use(createNotifications).list(ben.id, 1)).toMatchObject([
    { title: "The team “Farm [2J” is yours now" },
  ]);
  expect((await ada.get("/v1/auth/me")).status).toBe(401);
  const { email } = ada;
  expect((await cloud.browser().post("/v1/auth/register", { email, ...newProof() })).status).toBe(403);

  // Whoever was only invited can't come in any more either.
  await ben.post(`/v1/teams/${team.id}/invites`, { email: "dora@example.org", role: "member" });
  await ben.post(`/v1/whiteboards/${board}/invite`, { email: "dora@example.org" });
  // An address without an account doesn't make the command fail: it resolves with a sentence, and
  // the 403 below shows that two open invites don't let dora register.
  expect((await sendCommand(cloud.folder, "remove", "dora@example.org"))[0]).toContain("has no account here");
  const dora = { email: "dora@example.org", ...newProof() };
  expect((await cloud.browser().post("/v1/auth/register", dora)).status).toBe(403);

  const { port } = JSON.parse(readFileSync(join(cloud.folder, "control.json"), "utf8"));
  const guess = { method: "POST", headers: { authorization: "guess" } };
  // `%` can't be decoded and would give a 500 if the path were read first. A 403 for both shows
  // that the token is checked before the path, so ben isn't removed.
  for (const path of [`remove/${ben.email}`, "%"])
    expect((await fetch(`http://127.0.0.1:${port}/${path}`, guess)).status).toBe(403);
  await expect(sendCommand("/nowhere", "remove", ben.email)).rejects.toThrow("No service runs on the data");
});

test("a removal that somebody types goes on only after a yes", async () => {
  // Ends the input after one line, as if somebody had typed it. An empty string is Enter alone,
  // which counts as no.
  const reply = (line: string) =>
    confirmRemoval("ada@example.org", new PassThrough().end(`${line}\n`), new PassThrough());
  await expect(reply("")).rejects.toThrow("Nothing was removed.");
  await reply("yes");
});

test("whoever has lost phone and recovery codes gets in again once the operator has ended the second factor", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const { email, authKeyHex, ...ada } = await register(cloud, "ada@example.org");
  const app = URI.parse((await ada.post("/v1/auth/corvane-2fa/setup")).body.qr_url) as TOTP;
  // The code must fit the time of the test cloud's clock, which needn't be the computer's.
  await ada.post("/v1/auth/corvane-2fa/enable", { code: app.generate({ timestamp: cloud.clock.now }) });
  const login = async () => (await cloud.browser().post("/v1/auth/login", { email, authKeyHex })).body;
  expect(await login()).toEqual({ requires_2fa: true });

  await cloud.use(createLostFactor)("Ada@example.org");
  expect((await login()).user.email).toBe(email);
});
