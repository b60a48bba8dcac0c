/*
 * Fills a project with sample work through the same requests that a client sends. Ada gets a
 * routine, an agent and the tasks of the "launch" template, of which the first three are then
 * changed. The agent is defined before that, because one task is assigned to its id. A second
 * project, in the team, gets a task from Ben that is assigned to Ada.
 */
import type { AddSamples } from "../../../testing/areaFixtures.ts";

const WORK = "/v1/work-management";

/**
 * Runs at 08:00 from Monday to Friday, an hour after the quiet hours end.
 */
const MORNING_BRIEF = `meta: {kind: routine, id: "@ada/morning-brief", description: What to look at today.}
schedule: {cron: "0 8 * * 1-5", timezone: Europe/Stockholm, quiet_hours: "22:00-07:00"}
inputs: [{type: memory, query: open tasks and decisions}]
prompt: List what I should look at today.
delivery: [{type: email}]`;

export default (async ({ ada, ben, teamId, projectId, daysAgo }) => {
  const project = `${WORK}/projects/${projectId}`;
  const { routine } = (await ada.post("/v1/routines/import", { yaml: MORNING_BRIEF })).body;
  await ada.patch(`/v1/routines/${routine.id}/enable`);
  const { definition } = (
    await ada.post("/v1/agents/definitions", {
      name: "Spend watcher",
      instructions: "Sum up what I spent yesterday, and keep it as a note if it was more than usual.",
      tools: ["read_spending", "write_workspace_note"],
      scheduleCron: "0 8 * * *",
      scheduleTz: "Europe/Stockholm",
    })
  ).body;

  const { items } = (await daysAgo(6, () => ada.post(`${project}/templates/launch/instantiate`))).body;
  const labels = ["milestone:Launch"];
  const changes = [
    { labels, business_status: "review", assignment: { kind: "human", ref: "Ada" } },
    { labels, business_status: "ready", priority: "high", assignment: { kind: "human", ref: "Ben" } },
    { labels, assignment: { kind: "agent", ref: definition.id } },
  ];
  // Pairs changes with tasks by position, so the template's fourth and fifth tasks stay as they
  // were made.
  for (const [index, change] of changes.entries()) {
    const path = `${WORK}/items/${items[index].id}`;
    const { item } = (await ada.patch(path, { ...change, revision: items[index].revision })).body;
    // Only the first change asks for review. Accepting takes the revision from the patch's reply,
    // as the one in `items` dates from before the patch.
    if (item.business_status === "review") await ada.post(`${path}/accept`, { revision: item.revision });
  }
  await ada.post(`${project}/items`, { title: "Ask the printer for a quote", priority: "urgent" });
  const { project: fair } = (await ada.post(`/v1/teams/${teamId}/projects`, { name: "Book fair" })).body;
  const { item: stand } = (await ben.post(`${WORK}/projects/${fair.id}/items`, { title: "Order the stand" }))
    .body;
  await ben.patch(`${WORK}/items/${stand.id}`, {
    revision: stand.revision,
    due_at: "2031-05-05T00:00:00.000Z",
    assignment: { kind: "human", ref: ada.email },
  });
  await ada.post(`${project}/intake-forms`, {
    title: "Requests from readers",
    fields: [{ key: "title", type: "text", label: "Summary", required: true }],
  });
}) satisfies AddSamples;
