/**
 * The runtime daemon: the local process that answers the desktop application's requests about chats, models,
 * history, privacy and everything else that outlives a window. `build.mjs` makes one executable of it.
 *
 * A command travels like this: `ipcServer.ts` reads its line from the socket, finds the handler in one of the
 * groups under `commands/`, and writes what the handler returns as the reply.
 *
 * To add a group of commands, write `commands/<group>.ts` and add its line to `commands/index.ts`:
 *
 *     export const notes = (({ db, now }) => {
 *       db.exec("CREATE TABLE IF NOT EXISTS notes (id TEXT PRIMARY KEY, text TEXT NOT NULL) STRICT");
 *       return {
 *         commands: {
 *           GET_NOTE: (args) => ({ note: … }),             // the reply, as it stands
 *         },
 *         subscriptions: {
 *           SUBSCRIBE_NOTES: (args, subscriber) => {       // answers `{ok: true, …}`, then events
 *             const stop = listen((note) => subscriber.send({ event: "NOTE", note }));
 *             subscriber.onClose(stop);
 *           },
 *         },
 *       };
 *     }) satisfies CreateCommandGroup;
 *
 * - A group makes its own tables and keeps what must last there; `Services` holds what groups share.
 * - To refuse a command, `throw refuseCommand("CODE", "Text for the user.")`. Any other failure is logged and answered
 *   without details.
 * - A command that waits for others, a model above all, passes on its call's `signal`: `(args, { signal }) => …`.
 * - A group that does things on its own ends them in `close`.
 * - A reply line must stay under 4 MiB: cut lists with `takeWithinBytes`.
 * - Peers have proved that they know the token; still check the type of every argument that is stored.
 */
import { randomBytes } from "node:crypto";
import { rm } from "node:fs/promises";
import { createConnection } from "node:net";
import { endpointFileOf } from "#node/daemonAddress.ts";
import { dataFolderOf, lockFolder, openOrReplaceDatabase } from "#node/database.ts";
import { writeOwnerFile } from "#node/ownerFiles.ts";
import { createEveryGroup } from "./commandGroup.ts";
import * as groups from "./commands/index.ts";
import { createIpcServer } from "./ipcServer.ts";
import { createLocalHttp } from "./localHttp.ts";
import { createServices, type ServiceOptions } from "./services.ts";

export interface DaemonOptions extends Partial<Omit<ServiceOptions, "db" | "folder">> {
  readonly endpoint: string;
  readonly tokenFile: string;
  /** Where the web app lives whose import page may reach this computer, and the port where it looks. */
  readonly importPage?: {
    readonly origins: readonly string[];
    readonly port: number;
    readonly home?: string;
  };
}

const answers = (endpoint: string): Promise<boolean> =>
  new Promise((resolve) => {
    const probe = createConnection(endpoint);
    const settle = (answered: boolean) => {
      probe.destroy();
      resolve(answered);
    };
    probe.once("connect", () => settle(true));
    probe.once("error", () => settle(false));
  });

export async function startDaemon(daemon: DaemonOptions) {
  const { endpoint, tokenFile, importPage, log = console.error, ...options } = daemon;
  const folder = dataFolderOf(tokenFile);
  const lock = lockFolder(folder, "daemon.lock");
  if (!lock) throw new Error("Another runtime already runs on the same data.");
  try {
    if (await answers(endpoint)) throw new Error("Another runtime already answers on this endpoint.");
    if (process.platform !== "win32") await rm(endpoint, { force: true });

    const db = openOrReplaceDatabase(folder, log);
    const services = createServices({ db, folder, log, ...options });
    const token = randomBytes(32).toString("hex");
    const served = createEveryGroup(groups, services);
    const ipc = createIpcServer({
      groups: served,
      token,
      log,
    });
    await writeOwnerFile(tokenFile, token);
    await writeOwnerFile(endpointFileOf(tokenFile), endpoint);
    await new Promise<void>((resolve, reject) => {
      ipc.server.once("error", reject);
      ipc.server.listen(endpoint, resolve);
    });
    const http = importPage && createLocalHttp({ ...importPage, history: services.history, log });
    http?.listen(importPage?.port, "127.0.0.1");
    services.accountSync.start();
    return {
      server: ipc.server,
      /** A pass of the account's sync, ahead of its time. */
      syncAccount: services.accountSync.runNow,
      async stop() {
        http?.close();
        services.session.cancelFlow();
        services.recall.close();
        await services.accountSync.stop();
        await ipc.close();
        for (const group of served) group.close?.();
        db.close();
        lock.close();
      },
    };
  } catch (failure) {
    lock.close();
    throw failure;
  }
}
