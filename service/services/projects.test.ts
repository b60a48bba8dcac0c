/*
 * Fills an account over HTTP until projects are refused, then checks what must still work there.
 */
import { expect, onTestFinished, test } from "vitest";
import { register, startTestCloud } from "../testing/testCloud.ts";

test("an account's projects are together no longer than what each page can load, and can still be renamed", async () => {
  const cloud = startTestCloud();
  onTestFinished(cloud.close);
  const ada = await register(cloud, "ada@example.org");
  const { team } = (await ada.post("/v1/people/CREATE_TEAM", { name: "Farm" })).body;
  // 64,000 bytes in UTF-8, as the limit counts bytes. With "[]" for the scopes each project takes
  // 64,002, so 65 fit into 4 MiB and a 66th does not.
  const system_prompt = "Ä".repeat(32_000);
  const statuses = new Set();
  for (let count = 0; count < 70; count++)
    statuses.add((await ada.post("/v1/projects", { title: `${count}`, system_prompt })).status);
  // A set keeps the order of insertion: successes came first.
  expect([...statuses]).toEqual([200, 409]);
  const { projects } = (await ada.get("/v1/projects")).body;
  expect(projects).toHaveLength(65);
  expect((await ada.patch(`/v1/projects/${projects[0].id}`, { title: "First" })).status).toBe(200);
  expect((await ada.post("/v1/projects", { title: "A short one" })).status).toBe(200);
  // Counted against the team, not Ada's own projects.
  expect((await ada.post(`/v1/teams/${team.id}/projects`, { name: "Shared" })).status).toBe(200);
});
