/*
 * Follows tasks of a team's project from deletion to their return or their end. The first test
 * goes through the HTTP routes with a creator, a member and a viewer, and then moves the time on
 * until the job that erases is due. The second calls the services directly and sets the clock by
 * hand, since which tasks are listed depends on how long each had stood.
 */
import { expect, test } from "vitest";
import { DAY_MS, HOUR_MS } from "#common/periods.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createProjects } from "../../../services/projects.ts";
import { register } from "../../../testing/testCloud.ts";
import { startWorkScene, WORK } from "../testing/workScene.ts";
import { createWorkItems } from "./items.ts";
import { createRemovedItems } from "./removedItems.ts";

test("what a new member deletes of a team's tasks comes back whole within a week, and leaves no word after it", async () => {
  const { ada, cloud, runDueAt } = await startWorkScene();
  const { teams, members } = cloud.use(createAccountPeople);
  const { id: teamId } = teams.add(ada.id, "Farm");
  const { id: projectId } = cloud.use(createProjects).add({ teamId }, { title: "Harvest" });
  const [eve, reader] = [await register(cloud, "eve@example.org"), await register(cloud, "kim@example.org")];
  members.add(teamId, eve.id, "member");
  members.add(teamId, reader.id, "viewer");
  const project = `${WORK}/projects/${projectId}`;
  const paths: string[] = [];
  for (const title of ["Count the geese", "Feed them"]) {
    const { id } = (await ada.post(`${project}/items`, { title })).body.item;
    await ada.post(`${WORK}/items/${id}/comments`, { body: "Twelve geese" });
    paths.push(`${WORK}/items/${id}`);
  }
  // `kind` is the last part of the path, so that one helper reads both the board and the list of
  // what was deleted.
  const listTitles = async (kind: string) =>
    (await ada.get(`${project}/${kind}`)).body.items.map(({ title }: { title: string }) => title);
  for (const path of paths) expect((await eve.delete(path)).status).toBe(200);
  expect([await listTitles("items"), await listTitles("deleted-items")]).toEqual([
    [],
    expect.arrayContaining(["Count the geese", "Feed them"]),
  ]);
  // Listing and restoring both need the right to write, which a viewer lacks.
  expect((await reader.get(`${project}/deleted-items`)).status).toBe(403);
  expect((await reader.post(`${paths[0]}/restore`)).status).toBe(403);

  expect((await ada.post(`${paths[0]}/restore`)).status).toBe(200);
  expect([await listTitles("items"), await listTitles("deleted-items")]).toEqual([
    ["Count the geese"],
    ["Feed them"],
  ]);
  expect((await ada.get(`${paths[0]}/comments`)).body.comments).toMatchObject([{ body: "Twelve geese" }]);

  // The second task's job fell due seven days after its deletion, so this moment is just late
  // enough. Then neither the job nor an archived row is left, and restoring finds nothing.
  const later = await runDueAt(new Date(cloud.clock.now + 7 * DAY_MS).toISOString());
  expect((await later.post(`${paths[1]}/restore`)).status).toBe(404);
  // Read from the tables, because the routes would also hide a row that is merely archived.
  const left = ["work_items", "work_comments"].map((table) =>
    cloud.db.prepare(`SELECT * FROM ${table}`).all(),
  );
  expect(left).toEqual([[expect.objectContaining({ title: "Count the geese" })], [expect.anything()]]);
});

test("a script can't hide what it has deleted behind tasks that it adds and deletes itself", async () => {
  const { cloud, projectId } = await startWorkScene();
  const [items, removed] = [cloud.use(createWorkItems), cloud.use(createRemovedItems)];
  const task = items.add(projectId, { title: "Count the geese" });
  cloud.clock.now += HOUR_MS;
  // This task had stood for an hour, each of the 500 below for no time. With 501 kept and 500
  // listed, it is one of the others that drops out.
  removed.keep(task);
  cloud.clock.now += HOUR_MS;
  for (let number = 0; number < 500; number++) removed.keep(items.add(projectId, { title: "Noise" }));
  expect(removed.list(projectId).map(({ title }) => title)).toContain("Count the geese");
});
