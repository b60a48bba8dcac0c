/** Serves the built web app. Every address that is no file is one of its pages. */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { serveStatic } from "@hono/node-server/serve-static";
import { Hono } from "hono";

export function createWebApp(folder: string): Hono {
  const app = new Hono();
  app.use(async (c, next) => {
    await next();
    // Files under /assets carry their content's hash in their name.
    const lasts = c.req.path.startsWith("/assets/") && c.res.ok;
    c.header("Cache-Control", lasts ? "public, max-age=31536000, immutable" : "no-cache");
    c.header("X-Frame-Options", "DENY");
  });
  app.use(serveStatic({ root: folder }));
  app.get("*", async (c) => {
    if (c.req.path.startsWith("/assets/")) return c.notFound();
    return c.html(await readFile(join(folder, "index.html"), "utf8"));
  });
  return app;
}
