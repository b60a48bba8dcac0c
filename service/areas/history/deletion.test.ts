/** What goes when a conversation or a project is deleted, looked for in every table. */
import { expect, test } from "vitest";
import { DAY_MS } from "#common/periods.ts";
import { createScheduler } from "../../services/scheduler.ts";
import { attachment, setUpChatScene } from "../chat/testing/chatScene.ts";
import { remember } from "../memory/testing/memories.ts";
import { createWorkItems } from "../work/tasks/items.ts";
import { uploadConversation } from "./testing/conversations.ts";

const scene = setUpChatScene();

/**
 * Reads the table names from the schema instead of a fixed list, so a table added later is
 * searched too. It names a table when that has the column and at least one row with this id in it.
 * SQLite can't bind the name of a table or column, so both are spliced into the statement, and
 * `column` has to be a plain literal, as in the calls below.
 */
function listTablesNaming(column: string, id: string): string[] {
  const { db } = scene.cloud;
  return db
    .prepare<[string], string>(
      "SELECT m.name FROM sqlite_master m JOIN pragma_table_info(m.name) c WHERE m.type = 'table' AND c.name = ?",
    )
    .pluck()
    .all(column)
    .filter((table) => db.prepare(`SELECT 1 FROM ${table} WHERE ${column} = ?`).get(id));
}

test("of a deleted conversation only the ledger's figures stay: no trace, prompt preview or attached text", async () => {
  const user = await scene.newUser();
  const attachments = [attachment("geese.txt", "text/plain", "They fly south.")];
  await user.ask({ session_id: "gone", attachments, attachment_memory: true });
  await uploadConversation(user, { id: "gone" });
  // Shows that the tables were filled beforehand. Without this the check after the deletion would
  // also pass if nothing had ever been stored.
  expect(listTablesNaming("conversation_id", "gone")).toEqual(
    expect.arrayContaining(["conversation_turns", "turn_notes", "attached_texts"]),
  );

  await user.delete("/v1/threads/gone");
  expect(listTablesNaming("conversation_id", "gone")).toEqual(["calls"]);
});

test("of a chat that was never saved no text is left after a day", async () => {
  const user = await scene.newUser();
  const attachments = [attachment("geese.txt", "text/plain", "They fly south.")];
  const unsaved = { prompt_options: { unsaved: true }, attachments, attachment_memory: true };
  await user.ask({ session_id: "unsaved", ...unsaved });
  expect(listTablesNaming("conversation_id", "unsaved")).toContain("attached_texts");
  // The test moves the cloud's clock on by a day instead of waiting, and then has the scheduler
  // run what has fallen due.
  scene.cloud.clock.now += DAY_MS;
  await scene.cloud.use(createScheduler).runDue();
  expect(listTablesNaming("conversation_id", "unsaved")).not.toContain("attached_texts");
});

test("one request deletes a selection, and doesn't mind what is gone already", async () => {
  const user = await scene.newUser();
  for (const id of ["a", "b", "kept"]) await uploadConversation(user, { id });
  expect((await user.delete("/v1/threads", { ids: ["a", "b", "unknown"] })).status).toBe(200);
  const { conversations } = (await user.get("/v1/sync/delta?since=0")).body;
  expect(conversations.map(({ id }: { id: string }) => id)).toEqual(["kept"]);
});

test("a project takes its memory, sources and tasks along, and leaves its conversations", async () => {
  const user = await scene.newUser();
  const { id } = (await user.post("/v1/projects", { title: "P" })).body.project;
  await user.post(`/v1/projects/${id}/activate`);
  await remember(user, "The floor is listed.", { scope_type: "project", scope_id: id });
  await user.post("/v1/sources", { type: "text", scope: "project", content: "It spans 4.9 m." });
  await user.post(`/v1/work-management/projects/${id}/items`, { title: "Survey it" });
  await uploadConversation(user, { id: "chat", projectId: id });
  expect(listTablesNaming("project_id", id)).toEqual(
    expect.arrayContaining(["memories", "sources", "work_items"]),
  );

  const { db } = scene.cloud;
  const left: unknown[] = [];
  // The trigger calls this function from within SQLite, once for each project row that is about to
  // go, with the number of its sources and tasks that are still there. The expected `[0]` says two
  // things: one project row was deleted, and its sources and tasks had gone in earlier statements.
  db.function("note_left", (rows) => left.push(rows));
  db.exec(`CREATE TEMP TRIGGER project_goes BEFORE DELETE ON projects BEGIN
    SELECT note_left((SELECT count(*) FROM sources WHERE project_id = old.id)
      + (SELECT count(*) FROM work_items WHERE project_id = old.id)); END`);
  expect((await user.delete(`/v1/projects/${id}`)).status).toBe(200);
  db.exec("DROP TRIGGER project_goes");
  expect(left, "one statement would delete these, whatever their size").toEqual([0]);
  // The conversation stays and still carries the id of the project that is gone.
  expect(listTablesNaming("project_id", id)).toEqual(["conversations"]);
});

test("the deletion of a project with twenty thousand tasks that wait for each other comes to its end", async () => {
  const user = await scene.newUser();
  const { id } = (await user.post("/v1/projects", { title: "P" })).body.project;
  // `after` holds positions in this same list: task 0 waits for nothing, task 1 for task 0, and
  // task 19,999 for task 19,998. That makes one chain of 20,000 links, the worst case for a
  // deletion that follows the links.
  const tasks = Array.from({ length: 20_000 }, (_, at) => ({
    title: `${at}`,
    after: at > 0 ? [at - 1] : [],
  }));
  scene.cloud.use(createWorkItems).addChained(id, tasks);
  expect((await user.delete(`/v1/projects/${id}`)).status).toBe(200);
  // Not even `conversations` is named here, because this project was given none.
  expect(listTablesNaming("project_id", id)).toEqual([]);
}, 60_000);
