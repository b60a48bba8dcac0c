/** Serves the built web app. Every address that is no file is one of its pages. */
import { existsSync, readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { serveStatic } from "@hono/node-server/serve-static";
import { Hono } from "hono";
import type { ServiceConfig, ServiceContext } from "./context.ts";
import type { ContentHosts } from "./guards.ts";
import { createAccounts } from "./services/accounts.ts";
import { createFirstAccount } from "./services/auth/firstAccount.ts";

/** The hosts that the web app's build names, and the one that the operator does. */
export function readContentHosts({ webFolder, env }: ServiceConfig): ContentHosts {
  const file = join(webFolder, "content-hosts.json");
  const built = existsSync(file) ? JSON.parse(readFileSync(file, "utf8")) : {};
  const videos = env.CORVANE_VIDEO_HOST;
  return { fetch: [], script: [], ...built, frame: videos ? [`https://${videos}`] : [] };
}

export function createWebApp({ config: { webFolder, webOrigin }, use }: ServiceContext): Hono {
  const accounts = use(createAccounts);
  const app = new Hono();

  app.get("/first-account/:key", (c) => use(createFirstAccount).open(c, c.req.param("key")));
  app.get("*", async (c, next) => {
    if (c.req.header("sec-fetch-dest") !== "document") return next();
    const { hostname, pathname, search } = new URL(c.req.url);
    // The web app has one host name, or people would have to sign in once for each.
    if (hostname === "localhost" && pathname !== "/auth/local" && !webOrigin.includes("//localhost"))
      return c.redirect(webOrigin + pathname + search, 307);
    // Nobody can sign in before the first account exists.
    if (["/", "/login"].includes(pathname) && accounts.isEmpty())
      return c.redirect(`/register${search}`, 307);
    return next();
  });
  app.use(async (c, next) => {
    await next();
    // Files under /assets carry their content's hash in their name.
    const isImmutable = c.req.path.startsWith("/assets/") && c.res.ok;
    c.header("Cache-Control", isImmutable ? "public, max-age=31536000, immutable" : "no-cache");
    c.header("X-Frame-Options", "DENY");
  });
  app.use(serveStatic({ root: webFolder }));
  app.get("*", async (c) => {
    if (c.req.path.startsWith("/assets/")) return c.notFound();
    return c.html(await readFile(join(webFolder, "index.html"), "utf8"));
  });
  return app;
}
