import { expect, onTestFinished, test } from "vitest";
import { createPoliteYielder } from "#node/yielder.ts";
import { createItemNotes } from "../areas/work/tasks/itemNotes.ts";
import { createWorkItems, type Item } from "../areas/work/tasks/items.ts";
import { register, startTestCloud } from "../testing/testCloud.ts";
import { createAccountPeople } from "./people.ts";

const TEXT = "Geese fly south. ".repeat(290);

async function startFarm() {
  const cloud = startTestCloud();
  onTestFinished(cloud.close);
  return { cloud, ada: await register(cloud, "ada@example.org") };
}
type Farm = Awaited<ReturnType<typeof startFarm>>;

async function fillTask({ cloud, ada }: Farm) {
  const farm = (await ada.post("/v1/projects", { title: "Farm" })).body.project;
  const project = `/v1/work-management/projects/${farm.id}`;
  const { item } = (await ada.post(`${project}/items`, { title: "Count" })).body;
  const [notes, task] = [cloud.use(createItemNotes), cloud.use(createWorkItems).find(item.id) as Item];
  for (let number = 0; number < 500; number++) notes.addComment(task, TEXT, { authorId: ada.id });
  return () => ada.get(`${project}/comments/search?text=geese%20home`);
}

async function fillPlan({ ada }: Farm) {
  const farm = (await ada.post("/v1/projects", { title: "Farm" })).body.project;
  const project = `/v1/work-management/projects/${farm.id}`;
  for (let number = 0; number < 1_000; number++) await ada.post(`${project}/items`, { title: `${number}` });
  return () => ada.get(`${project}/plan`);
}

async function fillRoom({ cloud, ada }: Farm) {
  const { space } = (await ada.post("/v1/rooms/spaces", { name: "Farm" })).body;
  const { room } = (await ada.post(`/v1/rooms/spaces/${space.id}/rooms`, { name: "Yard" })).body;
  const notes = Array.from({ length: 500 }, () => ({ kind: "message", content: TEXT }));
  const entries = cloud.use(createAccountPeople).rooms.post(room.id, ada.id, "new message", notes);
  const positions = entries.map(({ id: entryId }, x) => ({ entryId, x, y: 0 }));
  return () => ada.patch(`/v1/rooms/room/${room.id}/canvas-positions`, { positions });
}

test.each([
  ["searches through comments", fillTask],
  ["moves of a room's notes", fillRoom],
  ["plans", fillPlan],
])("many %s at once keep nobody else's work waiting", async (_, fill) => {
  const ask = await fill(await startFarm());
  const started = performance.now();
  const all = Promise.all(Array.from({ length: 40 }, ask));
  const ended = all.then(() => performance.now() - started);
  const yieldIfDue = createPoliteYielder();
  for (let piece = 0; piece < 8; piece++) {
    const end = performance.now() + 6;
    while (performance.now() < end);
    await yieldIfDue();
  }
  const others = performance.now() - started;
  expect(others).toBeLessThan((await ended) / 2);
  expect((await all).map(({ status }) => status)).toEqual(Array(40).fill(200));
});
