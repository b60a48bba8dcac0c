/** Projects. One of them may be active, and each has a memory of its own. */
import { randomUUID } from "node:crypto";
import { Hono } from "hono";
import { cutText, textList } from "../../../common/normalise.ts";
import { isoDate } from "../../commands.ts";
import { type Body, bodyOf, type CreateFamily, type SignedIn, textIn } from "../family.ts";

interface Project {
  readonly id: string;
  readonly title: string;
  /**
   * Drawn once when the project is created. changesIn does not know the field, so no later request
   * can change it.
   */
  readonly memory_scope_id: string;
  readonly system_prompt: string;
  /**
   * Scopes named by the client, at most 100 of them; separate from the project's own scope above.
   */
  readonly memory_scope_ids: readonly string[];
  readonly preferred_vendors: readonly string[];
  readonly created_at: string;
  readonly updated_at: string;
}

/** The fields that a request names; the others stay as they are. */
const changesIn = (body: Body): Partial<Project> => ({
  ...(body.title !== undefined && { title: textIn(body, "title", 200).trim() }),
  ...(body.system_prompt !== undefined && { system_prompt: cutText(body.system_prompt, 32_000) }),
  ...(body.memory_scope_ids !== undefined && { memory_scope_ids: textList(body.memory_scope_ids, 100, 256) }),
  ...(body.preferred_vendors !== undefined && {
    preferred_vendors: textList(body.preferred_vendors, 20, 64),
  }),
});

const createProjectRoutes: CreateFamily = ({ records, now }) => {
  const signedIn = new Hono<SignedIn>();

  signedIn.get("/v1/projects", (c) => {
    const { id } = c.var.account;
    // The active project is a record of its own that holds just an id, so activating another one
    // overwrites a single record and no two projects can be active at once. If the id matches no
    // project, none is marked.
    const active = records.find(id, "active-project")?.id;
    const projects = records
      .list<Project>(id, "project")
      .map((project) => ({ ...project, is_active: project.id === active }));
    return c.json({ projects });
  });

  signedIn.post("/v1/projects", async (c) => {
    const body = await bodyOf(c);
    // The order matters. The given fields come after the empty defaults and replace them, so the
    // trimmed title wins: " Notes " is stored as "Notes". The times come last. The title is also
    // read directly because changesIn passes over a missing one.
    const project: Project = {
      id: randomUUID(),
      title: textIn(body, "title", 200),
      memory_scope_id: randomUUID(),
      system_prompt: "",
      memory_scope_ids: [],
      preferred_vendors: [],
      ...changesIn(body),
      created_at: isoDate(now()),
      updated_at: isoDate(now()),
    };
    records.put(c.var.account.id, "project", project, project.id);
    return c.json({ project });
  });

  signedIn.post("/v1/projects/:id/activate", (c) => {
    // Reads the project under the caller's account first, and stores the id of the record found
    // instead of the one in the path.
    const { id } = records.get<Project>(c.var.account.id, "project", c.req.param("id"));
    records.put(c.var.account.id, "active-project", { id });
    return c.json({});
  });

  signedIn.post("/v1/projects/deactivate", (c) => {
    records.remove(c.var.account.id, "active-project");
    return c.json({});
  });

  signedIn.patch("/v1/projects/:id", async (c) => {
    // The body is awaited before the project is read. No await then stands between reading and
    // writing, so another request cannot slip a change in that this write would undo. updated_at
    // moves even when no known field is named.
    const changes = { ...changesIn(await bodyOf(c)), updated_at: isoDate(now()) };
    const project = records.get<Project>(c.var.account.id, "project", c.req.param("id"));
    records.put(c.var.account.id, "project", { ...project, ...changes }, project.id);
    return c.json({});
  });

  signedIn.delete("/v1/projects/:id", (c) => {
    // The removal uses the id of the project found under this account.
    const { id } = records.get<Project>(c.var.account.id, "project", c.req.param("id"));
    records.remove(c.var.account.id, "project", id);
    return c.json({});
  });

  return { signedIn };
};
export default createProjectRoutes;
