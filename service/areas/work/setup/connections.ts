/** A project's connections to issue trackers, and the import of their open issues as tasks. */
import { randomUUID } from "node:crypto";
import type {
  ConnectionSyncResult,
  NewConnection,
  TrackerProvider,
  WorkConnection,
} from "#common/api/work/setup.ts";
import { MAX_TITLE_LENGTH } from "#common/work.ts";
import { isoDate } from "#node/commands.ts";
import { messageOf } from "#node/errors.ts";
import type { ServiceContext } from "../../../context.ts";
import { badRequest, refuse } from "../../../errors.ts";
import { type Account, createAccounts, isListed } from "../../../services/accounts.ts";
import { createProjectRecords } from "../projectRecords.ts";
import { createWorkItems, type NewItem } from "../tasks/items.ts";
import { fetchOpenIssues, GITHUB_API, type Issue } from "./github.ts";
import { readDay } from "./intakeForms.ts";

const unsupported = (id: string, label: string) => ({
  id,
  label,
  supported: false,
  reason: "no import is built for it",
});

export const TRACKER_PROVIDERS: readonly TrackerProvider[] = [
  { id: "github", label: "GitHub", supported: true },
  unsupported("jira", "Jira"),
  unsupported("plane", "Plane"),
  unsupported("openproject", "OpenProject"),
  unsupported("monday", "monday.com"),
];

const TOKEN_PREFIX = "CORVANE_TRACKER_TOKEN_";
/** One segment of a path, so that a setting cannot lead the token to another endpoint. */
const REPOSITORY_NAME = /^(?!\.+$)[\w.-]{1,100}$/;
const BODY_LENGTH = 40_000;

const asLabel = (text: string) => text.replaceAll(",", " ").trim().slice(0, 80);

const toItem = ({ id, title, body, html_url, labels, milestone }: Issue): NewItem & { source: string } => ({
  source: `github ${id}`,
  title: title.slice(0, MAX_TITLE_LENGTH).toWellFormed(),
  description: [body?.slice(0, BODY_LENGTH).toWellFormed(), html_url].filter(Boolean).join("\n\n"),
  labels: [
    ...labels.slice(0, 40).map(asLabel),
    ...(milestone ? [`milestone:${asLabel(milestone.title)}`] : []),
  ].filter(Boolean),
  due_at: readDay(milestone?.due_on?.slice(0, 10) ?? ""),
});

/** The whole project imports with the right of the account that added the connection. */
type StoredConnection = WorkConnection & { readonly addedBy: string };

const present = ({ addedBy: _, ...connection }: StoredConnection): WorkConnection => connection;

export function createTrackerConnections({ db, now, config, use }: ServiceContext) {
  const [items, accounts] = [use(createWorkItems), use(createAccounts)];
  const connections = use(createProjectRecords)<StoredConnection>("connections", 20);

  /** A token's name is easy to guess. Its setting names, after the token, who may use it besides administrators. */
  function findToken({ secret_ref, addedBy }: StoredConnection): string | undefined {
    const [token, ...addresses] = (config.env[TOKEN_PREFIX + secret_ref] ?? "").trim().split(/[\s,]+/);
    const account: Account | undefined = accounts.get(addedBy);
    return account && (accounts.isAdmin(account) || isListed(account, addresses.join())) ? token : undefined;
  }

  const addNew = db.transaction((projectId: string, issues: readonly Issue[]): ConnectionSyncResult => {
    let imported = 0;
    for (const item of issues.map(toItem)) {
      if (items.hasSource(projectId, item.source)) continue;
      items.add(projectId, item);
      imported++;
    }
    return { imported, skipped_existing: issues.length - imported };
  });

  /** The connection may have been removed during the import. */
  function note(id: string, change: Partial<StoredConnection>): void {
    const found = connections.find(id);
    if (found) connections.put(found.projectId, { ...found.record, ...change });
  }

  return {
    list: (projectId: string) => connections.list(projectId).map(present),
    add(
      accountId: string,
      projectId: string,
      { provider, config: settings, secret_ref }: NewConnection,
    ): WorkConnection {
      if (provider !== "github") throw badRequest("Only GitHub issues can be imported.");
      const [owner, repo] = [settings.owner?.trim() ?? "", settings.repo?.trim() ?? ""];
      if (!REPOSITORY_NAME.test(owner) || !REPOSITORY_NAME.test(repo))
        throw badRequest("Owner and repository may hold letters, digits, dots, hyphens and _ only.");
      const connection = { id: randomUUID(), provider, config: { owner, repo }, secret_ref };
      connections.put(projectId, { ...connection, addedBy: accountId });
      return connection;
    },
    remove: (accountId: string, id: string) =>
      connections.remove(connections.admit(accountId, id, "write").record.id),

    async sync(accountId: string, id: string): Promise<ConnectionSyncResult> {
      const connection = connections.admit(accountId, id, "write").record;
      const { config: settings, secret_ref } = connection;
      try {
        const token = findToken(connection);
        // A token that is not for this account looks like a missing one, so that nobody learns which names exist.
        if (!token)
          throw refuse(
            409,
            "token_missing",
            `The server has no access token named ${secret_ref} for this connection.`,
          );
        const issues = await fetchOpenIssues(
          `${config.githubOrigin ?? GITHUB_API}/repos/${settings.owner}/${settings.repo}`,
          token,
        );
        // Checked again: the right or the project may have gone while the tracker answered.
        const result = addNew(connections.admit(accountId, id, "write").projectId, issues);
        note(id, { last_sync_at: isoDate(now()), last_error: null });
        return result;
      } catch (failure) {
        note(id, { last_error: messageOf(failure) });
        throw failure;
      }
    },
  };
}
