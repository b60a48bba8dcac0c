/*
 * Deletes three tasks, one through its own page and two through the API, and then restores them
 * from the board, first one by name and then the rest together. Pages and direct calls share one
 * test service, so the board has to find there what the other page deleted.
 */
import { screen, waitFor } from "@testing-library/react";
import { expect, test } from "vitest";
import { createAccountPeople } from "#service/services/people.ts";
import { createProjects } from "#service/services/projects.ts";
import { press } from "#tests/press.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import WorkBoard from "../WorkBoard.tsx";
import WorkItemDetail from "../WorkItemDetail.tsx";

const WORK = "/v1/work-management";

test("a team brings back the tasks that somebody has deleted", async () => {
  const { account, cloud } = await startTestService();
  const { id: teamId } = cloud.use(createAccountPeople).teams.add(account.id, "Farm");
  const { id } = cloud.use(createProjects).add({ teamId }, { title: "Harvest" });
  const ids: string[] = [];
  // Created one after another, so ids[0] is "Count", the task deleted on its page.
  for (const title of ["Count", "Feed", "Mow"])
    ids.push((await account.post(`${WORK}/projects/${id}/items`, { title })).body.item.id);
  const { unmount } = renderPage(<WorkItemDetail />, {
    at: `/${id}/${ids[0]}`,
    path: ":projectId/:itemId",
  });
  await press("Delete task");
  await screen.findByText(/For seven days, your team can bring it back/);
  await press("Delete");
  // Polls until the deletion has reached the service; otherwise the board could load while "Count"
  // still exists.
  await waitFor(async () => expect((await account.get(`${WORK}/items/${ids[0]}`)).status).toBe(404));
  unmount();
  for (const other of ids.slice(1)) await account.delete(`${WORK}/items/${other}`);

  renderPage(<WorkBoard />, { at: `/${id}`, path: ":projectId" });
  // An Arabic title falls apart in an English line.
  expect((await screen.findByText("Mow")).getAttribute("dir")).toBe("auto");
  await press("Bring back Feed");
  await screen.findByRole("link", { name: "Feed" });
  await press("Bring all back");
  for (const name of ["Count", "Mow"]) await screen.findByRole("link", { name });
  // With nothing left to restore, the whole section has to go.
  await waitFor(() => expect(screen.queryByText("Deleted tasks")).toBeNull());
});
