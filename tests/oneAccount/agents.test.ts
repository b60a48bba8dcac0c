/** An agent does a task on the computer, and its user is elsewhere. */
import { expect, test, vi } from "vitest";
import { createDeviceAgentsProvider } from "#core/runtime/deviceAgents.ts";
import { startSignedIn } from "./testing/computers.ts";

const ITEMS = "/v1/work-management/items";

async function startTask() {
  const { daemon, browser: ada, line } = await startSignedIn();
  const { project } = (await ada.post("/v1/projects", { title: "Farm" })).body;
  const { item } = (await ada.post(`/v1/work-management/projects/${project.id}/items`, { title: "Count" }))
    .body;
  await daemon.connect();
  const write = { tool: "write_workspace_note", input: { content: "Twelve geese" } };
  daemon.answerWith(() => JSON.stringify(write));
  const agents = createDeviceAgentsProvider({ client: daemon.client, onEvent: () => {} });
  const agentRef = `corvane://work/${project.id}/${item.id}`;
  await agents.deviceRun({ goal: "Count the geese", egressCeiling: "cloud-ok", agentRef });
  const isOnComputer = async () => (await ada.get(`${ITEMS}/${item.id}`)).body.is_on_computer;
  const readStatus = async () => (await agents.deviceRuns({})).runs[0]?.status;
  return { ada, line, item, isOnComputer, readStatus };
}

test("an agent on the computer is stopped from the task's page anywhere", async () => {
  const { ada, item, isOnComputer, readStatus } = await startTask();
  await vi.waitFor(async () =>
    expect([await isOnComputer(), await readStatus()]).toEqual([true, "waiting_for_approval"]),
  );
  expect((await ada.post(`${ITEMS}/${item.id}/on-computer/stop`)).status).toBe(200);
  await vi.waitFor(async () =>
    expect([await isOnComputer(), await readStatus()]).toEqual([false, "stopped"]),
  );
});
