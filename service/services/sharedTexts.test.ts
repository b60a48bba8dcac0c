/*
 * Writes through the HTTP routes of a test cloud until the daily allowance for shared places is
 * spent. One member fills a room and a board, and another opens rooms and projects, until both are
 * refused with 429. In between and afterwards the team's creator writes to the same places and
 * must still succeed.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { register, startTestCloud } from "../testing/testCloud.ts";
import { createAccounts } from "./accounts.ts";
import { createAccountPeople } from "./people.ts";

test("a member's script buries no room and no board, and keeps nobody else from writing there", async () => {
  const log = vi.fn();
  // The allowance is counted for a public web origin; elsewhere `count` lets everything pass.
  const cloud = startTestCloud({ webOrigin: "https://corvane.example.org", log });
  onTestFinished(() => cloud.close());
  cloud.use(createAccounts).create({ email: "operator@example.org" });
  const [ada, eve] = [await register(cloud, "ada@example.org"), await register(cloud, "eve@example.org")];
  const { team } = (await ada.post("/v1/teams", { name: "Garden" })).body;
  cloud.use(createAccountPeople).members.add(team.id, eve.id, "member");
  const { project } = (await ada.post(`/v1/teams/${team.id}/projects`, { name: "Pond" })).body;
  const [room] = (await ada.get(`/v1/rooms/spaces/${team.id}/rooms`)).body.rooms;

  const content = "x".repeat(20_000);
  const ways: ((who: typeof ada) => Promise<{ status: number }>)[] = [
    (who) => who.post(`/v1/rooms/room/${room.id}/entries`, { content }),
    (who) => who.post("/v1/people/POST_ROOM_ENTRY", { roomId: room.id, content }),
    (who) => who.post(`/v1/work-management/projects/${project.id}/items`, { title: "Weeds" }),
  ];
  const statusesOf = (who: typeof ada) => Promise.all(ways.map(async (write) => (await write(who)).status));
  expect(await statusesOf(eve)).toEqual([200, 200, 200]);
  for (const write of ways) for (let time = 1; time <= 100; time++) await write(eve);
  expect(await statusesOf(eve)).toEqual([429, 429, 429]);
  // Who manages the team sets up its tasks in one evening.
  for (let time = 1; time <= 350; time++) await ways[2]?.(ada);
  expect(await statusesOf(ada)).toEqual([200, 200, 200]);
  expect(log).toHaveBeenCalledWith(expect.stringContaining("eve@example.org has added"));
  // A project without a team is never counted, so the spent allowance doesn't matter here.
  const own = (await eve.post("/v1/projects", { title: "Mine" })).body.project.id;
  expect((await eve.post(`/v1/work-management/projects/${own}/items`, { title: "Rake" })).status).toBe(200);

  const max = await register(cloud, "max@example.org");
  cloud.use(createAccountPeople).members.add(team.id, max.id, "member");
  const places = [`/v1/rooms/spaces/${team.id}/rooms`, `/v1/teams/${team.id}/projects`];
  let made = 0;
  // Rooms and projects take turns and draw on one allowance. A place weighs min(1 + 100, 100) =
  // 100 texts, so 2,000 / 100 = 20 fit and the 21st ends the loop.
  while ((await max.post(places[made % 2] ?? "", { name: "Weeds" })).status === 200) made++;
  expect(made).toBe(20);
  const board = { title: "Weeds", spaceId: team.id };
  expect((await max.post("/v1/people/CREATE_WHITEBOARD", board)).status).toBe(429);
  for (const place of places) expect((await ada.post(place, { name: "Beds" })).status).toBe(200);
});
