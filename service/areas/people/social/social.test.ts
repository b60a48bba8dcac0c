import { expect, test } from "vitest";
import { setUpChatScene } from "../../chat/testing/chatScene.ts";

const scene = setUpChatScene();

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
