/** What every factory of the service takes, and how factories find each other. */

import type { VendorId } from "#common/vendors.ts";
import type { Database } from "#node/database.ts";
import type { SentenceModel } from "#node/recall/sentenceModel.ts";

export interface ServiceConfig {
  /** Where the web app is opened. */
  readonly webOrigin: string;
  /** The built web app. */
  readonly webFolder: string;
  /** The desktop window's own origins, which may call the service across sites. */
  readonly desktopOrigins: readonly string[];
  /** Other addresses for the model vendors, see `originsFromEnvironment`. */
  readonly vendorOrigins: Partial<Record<VendorId, string>>;
  /** Another address for Atlassian's API, for tests. */
  readonly atlassianOrigin?: string;
  /** Another address for Telegram's bot API, for tests. */
  readonly telegramOrigin?: string;
  /** In place of the real one, which takes a second to start, for tests. */
  readonly sentenceModel?: Pick<SentenceModel, "embed" | "close">;
  /** How much room a folder's disk has, in place of the system's own answer, for tests. */
  readonly readFreeBytes?: (folder: string) => number;
  /** Takes most of the database's log off the disk without holding up the service, see `node/checkpoints.ts`. */
  readonly writeBack?: () => Promise<void>;
  /** The module of the threads for heavy work, see `services/heavyWork`. */
  readonly heavyThread?: URL;
  /** The operator's settings. Nothing in the service reads `process.env` itself. */
  readonly env: NodeJS.ProcessEnv;
}

export interface ServiceContext {
  readonly db: Database;
  readonly now: () => number;
  /**
   * For what lasts a while in memory, such as a limit: no correction of the computer's clock makes that end late. Says
   * nothing of the day.
   */
  readonly steadyNow: () => number;
  readonly log: (line: string) => void;
  readonly config: ServiceConfig;
  /** Makes a service once and returns it. */
  readonly use: <Service>(create: (context: ServiceContext) => Service) => Service;
  /** For timers and connections. The database is still open when the listener runs. */
  readonly onClose: (listener: () => unknown) => void;
}

export type ServiceOptions = Pick<ServiceContext, "db"> &
  Partial<Pick<ServiceContext, "now" | "log">> &
  Pick<ServiceConfig, "webOrigin" | "webFolder"> &
  Partial<ServiceConfig>;

export function createContext({ db, now, log = () => {}, ...config }: ServiceOptions) {
  const services = new Map<unknown, unknown>();
  const underway = new Set<unknown>();
  const closeListeners: (() => unknown)[] = [];

  function use<Service>(create: (context: ServiceContext) => Service): Service {
    if (!services.has(create)) {
      if (underway.has(create)) throw new Error(`${create.name} needs itself to start.`);
      underway.add(create);
      services.set(create, create(context));
    }
    return services.get(create) as Service;
  }

  const context: ServiceContext = {
    db,
    now: now ?? Date.now,
    steadyNow: now ?? (() => performance.timeOrigin + performance.now()),
    log,
    config: { desktopOrigins: [], vendorOrigins: {}, env: {}, ...config },
    use,
    onClose: (listener) => void closeListeners.push(listener),
  };

  async function close(): Promise<void> {
    for (const listener of closeListeners.splice(0).reverse()) await listener();
  }
  return { context, close };
}
