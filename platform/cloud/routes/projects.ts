/** Projects. One of them is active, and each has a memory of its own. */
import { randomUUID } from "node:crypto";
import { Hono } from "hono";
import { bodyOf, type CreateFamily, type SignedIn, textIn } from "../family.ts";

interface Project {
  readonly id: string;
  readonly title: string;
  readonly memory_scope_id: string;
  readonly created_at: string;
}

const createProjectRoutes: CreateFamily = ({ records, now }) => {
  const signedIn = new Hono<SignedIn>();

  signedIn.get("/v1/projects", (c) => {
    const { id } = c.var.account;
    const active = records.find(id, "active-project")?.id;
    const projects = records
      .list<Project>(id, "project")
      .map((project) => ({ ...project, is_active: project.id === active }));
    return c.json({ projects });
  });

  signedIn.post("/v1/projects", async (c) => {
    const title = textIn(await bodyOf(c), "title", 200).trim();
    const project: Project = {
      id: randomUUID(),
      title,
      memory_scope_id: randomUUID(),
      created_at: new Date(now()).toISOString(),
    };
    records.put(c.var.account.id, "project", project, project.id);
    return c.json({ project });
  });

  signedIn.post("/v1/projects/:id/activate", (c) => {
    const { id } = records.get<Project>(c.var.account.id, "project", c.req.param("id"));
    records.put(c.var.account.id, "active-project", { id });
    return c.json({});
  });

  signedIn.patch("/v1/projects/:id", async (c) => {
    const title = textIn(await bodyOf(c), "title", 200).trim();
    const project = records.get<Project>(c.var.account.id, "project", c.req.param("id"));
    records.put(c.var.account.id, "project", { ...project, title }, project.id);
    return c.json({});
  });

  signedIn.delete("/v1/projects/:id", (c) => {
    const { id } = records.get<Project>(c.var.account.id, "project", c.req.param("id"));
    records.remove(c.var.account.id, "project", id);
    return c.json({});
  });

  return { signedIn };
};
export default createProjectRoutes;
