/*
 * Occupies one account's queue with a promise that stays open, then sends requests for both
 * accounts over the API. The other account's must be answered meanwhile, and the first one's only
 * after the promise is resolved.
 */
import { setTimeout as delay } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { register, startTestCloud } from "../testing/testCloud.ts";
import { createLongWork } from "./longWork.ts";

test("long pieces of one account's work wait for each other, and for nobody else's", async () => {
  const cloud = startTestCloud();
  onTestFinished(cloud.close);
  const [ada, ben] = [await register(cloud, "ada@example.org"), await register(cloud, "ben@example.org")];
  async function askForAll(account: typeof ada) {
    const { project } = (await account.post("/v1/projects", { title: "Farm" })).body;
    const { space } = (await account.post("/v1/rooms/spaces", { name: "Farm" })).body;
    const { room } = (await account.post(`/v1/rooms/spaces/${space.id}/rooms`, { name: "Yard" })).body;
    const work = `/v1/work-management/projects/${project.id}`;
    return [
      () => account.get(`${work}/comments/search?text=geese`),
      () => account.get(`${work}/plan`),
      () => account.get(`${work}/report`),
      () => account.get(`${work}/report.csv`),
      () => account.patch(`/v1/rooms/room/${room.id}/canvas-positions`, { positions: [] }),
    ];
  }
  const [asked, others] = [await askForAll(ada), await askForAll(ben)];
  // Replaced by the promise's `resolve` once the queue starts the work; until then calling it does
  // nothing.
  let end = () => {};
  const earlier = cloud
    .use(createLongWork)
    .run(ada.id, () => new Promise<void>((resolve) => (end = resolve)));
  let answered = 0;
  // `map` sends all requests at once without awaiting them, so they pile up behind the open work.
  const answers = asked.map(async (ask) => {
    const { status } = await ask();
    answered++;
    return status;
  });
  for (const ask of others) expect((await ask()).status).toBe(200);
  // Gives requests that wrongly don't wait the time to be answered; checked at once, zero would
  // prove little.
  await delay(100);
  expect(answered).toBe(0);
  end();
  await earlier;
  expect(await Promise.all(answers)).toEqual(asked.map(() => 200));
});
