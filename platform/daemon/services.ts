/** What the command families share. Each service stands in a module of its own under services/. */
import type { Keystore } from "../../core/identity/types.ts";
import type { Database } from "./database.ts";
import { createSystemKeystore } from "./services/secrets.ts";

export interface Services {
  readonly db: Database;
  readonly secrets: Keystore;
  readonly now: () => number;
  readonly log: (message: string) => void;
}

export interface ServiceOptions {
  readonly db: Database;
  readonly log: (message: string) => void;
  readonly now?: () => number;
  readonly secrets?: Keystore;
}

export function createServices({
  db,
  log,
  now = Date.now,
  secrets = createSystemKeystore(),
}: ServiceOptions): Services {
  return { db, secrets, now, log };
}
