/*
 * Fills an owner's project with one of each kind of work, all carrying a secret text, and hands
 * back the ids by which another account may try to reach them. The project comes first because
 * most paths run through it, and the routine is run before its history is read. The returned
 * `fields` builds a request body around such an id, without the secret.
 */
import { randomUUID } from "node:crypto";
import type { CreateAccessFixture } from "../../../testing/areaFixtures.ts";

const WORK = "/v1/work-management";

export default (async ({ owner, secret }) => {
  const post = async (path: string, body?: object) => (await owner.post(path, body)).body;
  const { project } = await post("/v1/projects", { title: secret, system_prompt: secret });
  const inProject = `${WORK}/projects/${project.id}`;
  // One body goes to nearly all the creating calls below, so a field added for one endpoint is
  // sent to the others too.
  const fields = {
    title: secret,
    name: secret,
    body: secret,
    instructions: secret,
    goal: secret,
    url: "https://example.org/",
    filter: {},
    kind: "milestone",
    fields: [{ key: "title", type: "text", label: secret, required: true }],
    definition: {
      steps: [{ id: "s1", title: secret, kind: "task", assignee_kind: "unassigned", depends_on: [] }],
    },
    provider: "github",
    config: { owner: secret, repo: secret },
    secret_ref: "NAME",
    execution_policy: { modelSelection: "auto" },
    idempotency_key: "key",
  };
  const { item: added } = await post(`${inProject}/items`, fields);
  const texts = { description: secret, acceptance_criteria: secret, labels: [secret] };
  const { item } = (await owner.patch(`${WORK}/items/${added.id}`, { ...texts, revision: added.revision }))
    .body;
  await post(`${WORK}/items/${item.id}/comments`, fields);
  await owner.put(`${inProject}/milestones`, fields);
  // The secret stands unquoted within braces, so it must hold no comma, brace or colon with a
  // space.
  const yaml = `meta: {kind: routine, id: "@me/x", name: ${secret}}\nprompt: ${secret}`;
  const { routine } = await post("/v1/routines/import", { yaml });
  await post(`/v1/routines/${routine.id}/run-now`);

  const ids = [
    project.id,
    item.id,
    routine.id,
    (await owner.get(`/v1/routines/${routine.id}/history`)).body.runs[0].id,
    (await owner.get(`${inProject}/milestones`)).body.milestones[0].id,
    (await post(`${WORK}/items/${item.id}/attachments`, fields)).attachment.id,
    (await post(`${inProject}/views`, fields)).view.id,
    (await post(`${inProject}/intake-forms`, fields)).form.id,
    (await post(`${inProject}/workflows`, fields)).workflow.id,
    (await post(`${inProject}/connections`, fields)).connection.id,
    (await post("/v1/agents/definitions", fields)).definition.id,
    (await post("/v1/agents/run", fields)).runId,
    "launch",
  ];
  // Without this, a reply that merely echoes the request would look like a leak.
  const harmless = JSON.parse(JSON.stringify(fields).replaceAll(secret, "x"));
  return {
    paths: [WORK, "/v1/routines", "/v1/agents"],
    ids,
    // The spread comes first so that the fixed `idempotency_key` gives way to a fresh one on each
    // call.
    fields: (id) => ({
      ...harmless,
      revision: item.revision,
      idempotency_key: randomUUID(),
      decision: "approve",
      signal: "thumbs_up",
      timezone: "Asia/Tokyo",
      blocked_by_id: id,
      run_id: id,
      routine_ids: [id],
      runner_key: "key",
      id: randomUUID(),
      status: "success",
      started_at: "2031-05-05T10:00:00.000Z",
      cost_cents: 0,
      text: "x",
      is_scheduled: true,
    }),
  };
}) satisfies CreateAccessFixture;
