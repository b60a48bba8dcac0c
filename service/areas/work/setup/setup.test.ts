/*
 * Plays a whole service through HTTP: a member named ada sets up intake forms and workflows,
 * strangers send to the forms, and the results are read back over the member's own endpoints. Each
 * test starts a fresh scene, so the tasks it counts are its own. The form tests go through
 * startWithForm, which creates one form and returns the token that came with it. Within a test the
 * order matters, since limits, rotated tokens and published versions build on the requests before
 * them.
 */
import { expect, test } from "vitest";
import { startWorkScene, WORK } from "../testing/workScene.ts";

async function startWithForm() {
  const scene = await startWorkScene();
  // The key "constructor" is also a property that ordinary objects inherit, so code that looks up
  // values by key without checking ownership would find a function there.
  const fields = [
    { key: "title", type: "text", label: "Summary", required: true },
    { key: "due_date", type: "text", label: "Due date", required: false },
    { key: "constructor", type: "select", label: "Constructor", required: false, options: ["Ada"] },
  ];
  const { form, token } = (await scene.ada.post(`${scene.project}/intake-forms`, { title: "Wishes", fields }))
    .body;
  // The token is fixed when the form is made. After a rotation this still sends the old one unless
  // a test passes the new one as `given`.
  const send = (values: object, given = token) =>
    scene.cloud
      .browser({ origin: "https://other.example", "x-intake-token": given })
      .post(`${WORK}/intake/${form.id}`, { values });
  return { ...scene, form, token, send };
}

test("a stranger's request becomes a task, from any site, with a token that is stored nowhere", async () => {
  const { ada, cloud, project, token, send } = await startWithForm();
  const reply = await send({ title: "Mend the gate", due_date: "2031-03-10", constructor: "Ada" });
  expect([reply.status, reply.headers.get("access-control-allow-origin")]).toEqual([201, "*"]);
  // A day that isn't in the calendar doesn't lose the request: it is taken with 201, and its task
  // has no due date instead of one moved into March.
  expect((await send({ title: "No such day", due_date: "2031-02-30" })).status).toBe(201);
  // The list gives the latest task first, so the entry without a date is the second request.
  expect((await ada.get(`${project}/items`)).body.items).toMatchObject([
    { due_at: null },
    {
      title: "Mend the gate",
      business_status: "backlog",
      due_at: "2031-03-10T00:00:00.000Z",
      description: expect.stringContaining("Constructor: Ada"),
    },
  ]);
  expect(cloud.db.serialize().includes(token)).toBe(false);
});

test("a request that a stranger sends again, since no answer came, is one task", async () => {
  const { ada, cloud, project, form, token } = await startWithForm();
  // The repeated key is what marks the second post as the same request. Equal titles alone don't,
  // as the test with many customers shows.
  const stranger = cloud.browser({ "x-intake-token": token, "idempotency-key": "first" });
  const send = () => stranger.post(`${WORK}/intake/${form.id}`, { values: { title: "Mend the gate" } });
  expect([(await send()).status, (await send()).status]).toEqual([201, 201]);
  expect((await ada.get(`${project}/items`)).body.total).toBe(1);
});

test("a form limits what it takes, and only its present link opens it", async () => {
  const { ada, cloud, form, send } = await startWithForm();
  // One problem for each field: a required title of blanks, a text of 301 characters, and a choice
  // that isn't among the options.
  expect(
    (await send({ title: " ", due_date: "x".repeat(301), constructor: "Eve" })).body.problems,
  ).toHaveLength(3);
  expect((await send({ title: "x".repeat(300_000) })).status).toBe(413);
  const statuses = await Promise.all(
    Array.from({ length: 10 }, async () => (await send({ title: "Spam" })).status),
  );
  expect(statuses.filter((status) => status === 429)).toHaveLength(1);

  // Moves past the minute of the limit, so that the 429 from above can't hide the answers expected
  // below.
  cloud.clock.now += 61_000;
  const { token } = (await ada.post(`${WORK}/intake-forms/${form.id}/rotate`)).body;
  expect([(await send({ title: "x" })).status, (await send({ title: "x" }, token)).status]).toEqual([
    404, 201,
  ]);
  await ada.delete(`${WORK}/intake-forms/${form.id}`);
  expect((await send({ title: "x" }, token)).status).toBe(404);
});

test("a form takes what many customers send in the same minute", async () => {
  const { ada, cloud, project, form, token } = await startWithForm();
  // Each post names another forwarded address, so no single sender reaches the limit that the ten
  // quick posts of the previous form test ran into.
  for (let customer = 1; customer <= 11; customer++)
    await cloud
      .browser({ "x-intake-token": token, "x-forwarded-for": `192.0.2.${customer}` })
      .post(`${WORK}/intake/${form.id}`, { values: { title: "Mend the gate" } });
  expect((await ada.get(`${project}/items`)).body.total).toBe(11);
});

test("only a workflow's published version adds tasks, and no agent runs its approval", async () => {
  const { ada, project } = await startWorkScene();
  const save = (assignee_kind: string) => {
    const steps = [
      { id: "s1", title: "Draft", kind: "task", assignee_kind: "agent", depends_on: [] },
      { id: "s2", title: "Sign", kind: "approval", assignee_kind, depends_on: ["s1"] },
    ];
    return ada.post(`${project}/workflows`, { name: "Letter", definition: { steps } });
  };
  expect((await save("agent")).body.problems).toEqual(["Step 2 is an approval and must belong to a person."]);
  // The saves run one after the other, so paths[1] is the later version and its publishing below
  // is the last. That leaves the first one answering 409.
  const paths = [await save("human"), await save("human")].map(
    ({ body }) => `${WORK}/workflows/${body.workflow.id}`,
  );
  for (const path of paths) await ada.post(`${path}/publish`);
  expect((await ada.post(`${paths[0]}/instantiate`)).status).toBe(409);
  const [, sign] = (await ada.post(`${paths[1]}/instantiate`)).body.items;
  expect((await ada.get(`${WORK}/items/${sign.id}`)).body.open_blockers).toMatchObject([{ title: "Draft" }]);
  expect(
    (await ada.post(`${WORK}/items/${sign.id}/quote`, { execution_policy: { modelSelection: "auto" } })).body
      .error,
  ).toBe("needs_person");
});

test("a project's forms are together no longer than what its members can load at once", async () => {
  const { ada, project, form } = await startWithForm();
  // An option has 290 letters of two bytes each in UTF-8 plus its number, about 583 bytes. With
  // 100 options in 11 fields a form takes some 640 kB, so six forms make about 3.8 MB and a
  // seventh would bring 4.5 MB.
  const options = Array.from({ length: 100 }, (_, at) => `${at} ${"Ä".repeat(290)}`);
  const fields = Array.from({ length: 12 }, (_, at) =>
    at === 0
      ? { key: "title", type: "text", label: "Summary", required: true }
      : { key: `k${at}`, type: "select", label: "Which?", required: false, options },
  );
  const statuses = [];
  for (let count = 0; count < 8; count++)
    statuses.push((await ada.post(`${project}/intake-forms`, { title: "Long", fields })).status);
  expect(statuses).toEqual([200, 200, 200, 200, 200, 200, 409, 409]);
  // A project whose room is used up must still be able to replace a form's link.
  expect((await ada.post(`${WORK}/intake-forms/${form.id}/rotate`)).status).toBe(200);
});
