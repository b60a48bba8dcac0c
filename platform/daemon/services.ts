/** What the command families share. Each service stands in a module of its own under services/. */
import type { Keystore } from "../../core/identity/types.ts";
import { originsFromEnvironment, type VendorId } from "../models/vendors.ts";
import type { Database } from "./database.ts";
import { type Assistant, createAssistant } from "./services/assistant.ts";
import { type Choices, createChoices } from "./services/choices.ts";
import { type Connections, createConnections } from "./services/connections.ts";
import { createDocuments, type Documents } from "./services/documents.ts";
import { createHistory, type History } from "./services/history.ts";
import { createPeople, type People } from "./services/people.ts";
import { createPrivacy, type Privacy } from "./services/privacy.ts";
import { createProjects, type Projects } from "./services/projects.ts";
import { createSystemKeystore } from "./services/secrets.ts";
import { createSession, type Session } from "./services/session.ts";

export interface Services {
  /** For a family's own tables. */
  readonly db: Database;
  /** For a family's small settings, one JSON value under each name. */
  readonly documents: Documents;
  /** The operating system's credential store. */
  readonly secrets: Keystore;
  /** The model vendors whose keys the user has stored. */
  readonly connections: Connections;
  readonly choices: Choices;
  readonly privacy: Privacy;
  readonly history: History;
  readonly projects: Projects;
  /** The user's account at the cloud service. */
  readonly session: Session;
  readonly people: People;
  /** `ask` puts a question to the connected models, in any chat mode. */
  readonly assistant: Assistant;
  readonly now: () => number;
  readonly log: (message: string) => void;
}

export interface ServiceOptions {
  readonly db: Database;
  readonly log: (message: string) => void;
  readonly now?: () => number;
  readonly secrets?: Keystore;
  /** Other addresses for the model vendors. */
  readonly origins?: Partial<Record<VendorId, string>>;
}

export function createServices(options: ServiceOptions): Services {
  const { db, log, now = Date.now, secrets = createSystemKeystore() } = options;
  const { origins = originsFromEnvironment(process.env) } = options;
  const documents = createDocuments(db);
  const connections = createConnections({ documents, secrets, now, origins });
  const choices = createChoices({ documents, connections });
  const privacy = createPrivacy({ documents, now });
  const history = createHistory(db);
  const projects = createProjects({ db, now });
  const session = createSession({ secrets, log });
  const people = createPeople({ documents, session });
  const assistant = createAssistant({
    db,
    now,
    connections,
    choices,
    privacy,
    documents,
    session,
    origins,
  });
  return {
    db,
    documents,
    secrets,
    connections,
    choices,
    privacy,
    history,
    projects,
    session,
    people,
    assistant,
    now,
    log,
  };
}
