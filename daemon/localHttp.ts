/**
 * What the web app's import page may ask of this computer: whether the daemon is there, and to import a folder
 * of exported conversations. Any web page can send requests here, so only that app is served, be it on the web
 * or in the desktop window.
 */
import { stat } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { homedir } from "node:os";
import { join } from "node:path";
import { asRecord } from "#common/normalise.ts";
import { DISK_FULL_TEXT, isCodedError, isDiskFull, messageOf } from "#node/errors.ts";
import type { History } from "#node/history/history.ts";
import { importHistory } from "#node/history/imports/importHistory.ts";
import { isMissing } from "#node/ownerFiles.ts";
import { readBody } from "./services/http.ts";

export const LOCAL_PORT = 7841;

/** Where people keep what they have downloaded. The page knows only the folder's name, never its place. */
const PLACES = ["Downloads", "Documents", "Desktop", "."];

async function findFolder(name: unknown, home: string): Promise<string> {
  if (typeof name !== "string" || name === "" || /[/\\\0]/.test(name) || name.startsWith("."))
    throw new Error("That is not the name of a folder.");
  for (const place of PLACES) {
    const path = join(home, place, name);
    const info = await stat(path).catch((failure) => {
      if (isMissing(failure)) return undefined;
      throw failure;
    });
    if (info?.isDirectory()) return path;
  }
  throw new Error(`No folder “${name}” was found in your downloads, documents, desktop or home folder.`);
}

export function createLocalHttp(options: {
  history: History;
  /** Where the web app lives. */
  origins: readonly string[];
  log: (message: string) => void;
  home?: string;
}) {
  const { history, origins, log, home = homedir() } = options;

  async function importFolder(request: IncomingMessage) {
    try {
      const path = await findFolder(asRecord(await readBody(request)).path, home);
      const { written } = await importHistory({ path, history });
      return { count: written };
    } catch (failure) {
      // The system's own words name the folder's place.
      const isForUser = isCodedError(failure) || Object(failure).code === undefined;
      if (isForUser) return { error: messageOf(failure) };
      log(`A folder was not imported: ${messageOf(failure)}`);
      return { error: isDiskFull(failure) ? DISK_FULL_TEXT : "That folder can't be read." };
    }
  }

  async function serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const answer = (status: number, body: object = {}) =>
      void response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(body));
    const { method, url } = request;
    const { origin } = request.headers;
    if (origin === undefined || !origins.includes(origin))
      return answer(403, { error: "Only the Corvane web app may use the runtime." });
    response.setHeader("access-control-allow-origin", origin);
    response.setHeader("vary", "origin");
    if (method === "OPTIONS") {
      response.setHeader("access-control-allow-methods", "GET, POST");
      response.setHeader("access-control-allow-headers", "content-type");
      response.setHeader("access-control-allow-private-network", "true");
      return answer(200);
    }
    if (method === "GET" && url === "/health") return answer(200, { ok: true });
    if (method === "POST" && url === "/local-import") return answer(200, await importFolder(request));
    return answer(404, { error: "Unknown address." });
  }

  const server = createServer((request, response) => {
    serve(request, response).catch((failure) => {
      log(`A local request failed: ${messageOf(failure)}`);
      response.destroy();
    });
  });
  // Another program may hold the port; everything but the import page works without it.
  server.on("error", (failure) => log(`The import page cannot reach this runtime: ${messageOf(failure)}`));
  return server;
}
