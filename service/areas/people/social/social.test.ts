import { expect, test } from "vitest";
import { register } from "../../../testing/testCloud.ts";
import { setUpChatScene } from "../../chat/testing/chatScene.ts";

const scene = setUpChatScene();

test("people whose addresses begin alike have handles of their own, and are found in every script", async () => {
  const { cloud } = scene;
  const seeker = await scene.newUser();
  const known = [];
  for (const domain of ["one", "two"]) {
    cloud.clock.now += 5_000;
    known.push(await register(cloud, `olga@${domain}.example`));
  }
  cloud.db.prepare("UPDATE accounts SET name = 'Ольга Öz' WHERE id = ?").run(known[1]?.id);
  const search = async (q: string) =>
    (await seeker.get(`/v1/social/users/search?q=${encodeURIComponent(q)}`)).body.users.map(
      ({ handle }: { handle: string }) => handle,
    );
  expect(await search("olga")).toEqual(["olga", "olga2"]);
  expect([await search("ольга"), await search("öz")]).toEqual([["olga2"], ["olga2"]]);
});

test("only the receiver accepts, a group's events stay among its members, and paging loses none", async () => {
  const [ada, ben] = [await scene.newUser(), await scene.newUser()];
  await ada.post("/v1/social/connections", { recipientId: ben.id });
  expect((await ben.post("/v1/social/connections", { recipientId: ada.id })).status).toBe(409);
  const path = `/v1/social/connections/${(await ben.get("/v1/social/connections")).body.connections[0].id}`;
  expect((await ada.patch(path, { action: "accept" })).status).toBe(403);
  expect((await (await scene.newUser()).delete(path)).status).toBe(404);
  await ben.patch(path, { action: "accept" });

  const { group } = (await ada.post("/v1/social/groups", { name: "Readers" })).body;
  for (const title of ["One", "Two"])
    await ada.post(`/v1/social/groups/${group.id}/threads`, { title, content: "x" });
  expect((await ben.get("/v1/social/feed")).body.items).toMatchObject([{ action: "connected" }]);
  const [newest] = (await ada.get("/v1/social/feed?limit=1")).body.items;
  expect((await ada.get(`/v1/social/feed?before=${newest.createdAt}`)).body.items).toMatchObject([
    { metadata: { title: "One" } },
    { action: "connected" },
  ]);
});
