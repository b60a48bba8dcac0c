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
import { createProjects } from "../../../services/projects.ts";
import { createProjectRecords } from "../projectRecords.ts";
import { createWorkItems, type NewItem } from "../tasks/items.ts";
import { readDay } from "./intakeForms.ts";
import { github } from "./trackers/github.ts";
import { jira } from "./trackers/jira.ts";
import { monday } from "./trackers/monday.ts";
import { openProject } from "./trackers/openProject.ts";
import { plane } from "./trackers/plane.ts";
import { normaliseSite, type Tracker, type TrackerIssue } from "./trackers/tracker.ts";

/**
 * Links a project to an outside issue tracker and copies the tracker's open issues in as tasks,
 * each one once. `add` checks the settings against the tracker's own schema and stores the name of
 * a token, not the token. `sync` looks that token up in the environment, asks the tracker for its
 * issues, and passes them to `addNew`, which writes them in one transaction. How a sync ended is
 * noted on the stored connection. The map built here decides which providers are accepted, and the
 * public provider list is derived from it.
 */
const TRACKERS = new Map(
  [github, jira, plane, openProject, monday].map((tracker) => [tracker.id, tracker as Tracker]),
);
export const TRACKER_PROVIDERS: readonly TrackerProvider[] = [...TRACKERS.values()].map(({ id, label }) => ({
  id,
  label,
  supported: true,
}));

/**
 * A connection's `secret_ref` is appended to this to form the name of the environment variable.
 */
const TOKEN_PREFIX = "CORVANE_TRACKER_TOKEN_";
const BODY_LENGTH = 40_000;
const NAME_LENGTH = 128;

/**
 * Commas become spaces, so " ui,forms " ends as "ui forms". Cutting at 80 can split a surrogate
 * pair, which `toWellFormed` then replaces; the other cuts below need it for the same reason.
 */
const asLabel = (text: string) => text.replaceAll(",", " ").trim().slice(0, 80).toWellFormed();

/** A task belongs to one person, so the others stand in its text. */
function toItem({ title, text, url, labels, people, milestone, due }: TrackerIssue): NewItem {
  // The first person becomes the assignee. With nobody assigned this is undefined, and the spread
  // at the end adds no `assignment`.
  const [person] = people;
  // A blank title gives way to the issue's address. Labels that become equal after cleaning merge
  // in the `Set`, and empty ones are dropped. `due` is cut to ten characters because `readDay`
  // accepts a bare day and no time after it.
  return {
    title: (title.trim() || url).slice(0, MAX_TITLE_LENGTH).toWellFormed(),
    description: [
      text?.slice(0, BODY_LENGTH).toWellFormed(),
      people.length > 1 && `Assigned to ${people.join(", ").slice(0, 1_000).toWellFormed()}`,
      url,
    ]
      .filter(Boolean)
      .join("\n\n"),
    labels: [
      ...new Set([
        ...labels.slice(0, 40).map(asLabel),
        ...(milestone ? [`milestone:${asLabel(milestone)}`] : []),
      ]),
    ].filter(Boolean),
    due_at: readDay(due?.slice(0, 10) ?? ""),
    ...(person && { assignment: { kind: "human", ref: person.slice(0, NAME_LENGTH).toWellFormed() } }),
  };
}

/** The whole project imports with the right of the account that added the connection. */
type StoredConnection = WorkConnection & { readonly addedBy: string };

function requireTracker(id: string): Tracker {
  const tracker = TRACKERS.get(id);
  if (!tracker) throw badRequest("No import is built for this tool.");
  return tracker;
}

/**
 * Leaves out who added the connection. Whatever goes to a caller passes through here or, in `add`,
 * never had the field.
 */
const present = ({ addedBy: _, ...connection }: StoredConnection): WorkConnection => connection;

export function createTrackerConnections({ db, now, config, use }: ServiceContext) {
  const [items, accounts, projects] = [use(createWorkItems), use(createAccounts), use(createProjects)];
  const connections = use(createProjectRecords)<StoredConnection>("connections", 20);

  /**
   * A token's name is easy to guess. Its setting names, after the token, the site that alone gets it, and who may use it
   * besides administrators.
   */
  function findToken({ secret_ref, addedBy, config: settings }: StoredConnection, { defaultSite }: Tracker) {
    // The first part is the token, the rest are words. An unset variable yields an empty token,
    // which is turned away below.
    const [token = "", ...words] = (config.env[TOKEN_PREFIX + secret_ref] ?? "").trim().split(/[\s,]+/);
    // The first word that is a web address wins over the tracker's default site. With neither
    // there is no access.
    const named = words.find((word) => /^https?:/i.test(word) && URL.canParse(word)) ?? defaultSite;
    const account: Account | undefined = accounts.get(addedBy);
    if (!token || !named || !account) return undefined;
    const site = normaliseSite(named);
    // The site comes from the server's setting. A connection that names a different one gets no
    // token, so a project member can't direct the token to a site of their own.
    if (settings.base_url && settings.base_url !== site) return undefined;
    return accounts.isAdmin(account) || isListed(account, words.join()) ? { token, site } : undefined;
  }

  const addNew = db.transaction(
    (projectId: string, source: string, issues: readonly TrackerIssue[]): ConnectionSyncResult => {
      // Within the transaction, and once before the loop rather than for each issue.
      items.requireRoom(projectId);
      let imported = 0;
      for (const issue of issues) {
        const item = { ...toItem(issue), source: `${source} ${issue.id}` };
        // Also catches an issue that appears twice in the same answer, since the first copy has
        // been added by then. With 5 issues of which 2 are known, 3 are imported and 2 skipped.
        if (items.hasSource(projectId, item.source)) continue;
        items.add(projectId, item);
        imported++;
      }
      return { imported, skipped_existing: issues.length - imported };
    },
  );

  /** The connection may have been removed during the import. */
  function note(id: string, change: Partial<StoredConnection>): void {
    // Read afresh, so that the change lands on the record as it is now and not on the copy from
    // before the tracker was asked.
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
      const { data, error } = requireTracker(provider).settings.safeParse(settings);
      // Only the first complaint of the schema is shown.
      if (!data) throw badRequest(error.issues[0]?.message ?? "Check the settings.");
      const connection = { id: randomUUID(), provider, config: data, secret_ref };
      connections.put(projectId, { ...connection, addedBy: accountId });
      return connection;
    },
    remove: (accountId: string, id: string) =>
      connections.remove(connections.admit(accountId, id, "write").record.id),

    async sync(accountId: string, id: string): Promise<ConnectionSyncResult> {
      // Outside the `try`, so that an account without the right can't leave an error on the
      // connection.
      const admitted = connections.admit(accountId, id, "write");
      const connection = admitted.record;
      const { provider, config: settings, secret_ref } = connection;
      try {
        const tracker = requireTracker(provider);
        // Whoever has left the project lends it nothing more.
        const access =
          projects.find(connection.addedBy, admitted.projectId) && findToken(connection, tracker);
        // A token that is not for this account looks like a missing one, so that nobody learns which names exist.
        if (!access)
          throw refuse(
            409,
            "token_missing",
            `The server has no access token named ${secret_ref} for ${settings.base_url ?? "this connection"}.`,
          );
        const { atlassianOrigin } = config;
        const issues = await tracker.listOpenIssues({ ...access, settings, atlassianOrigin });
        // Checked again: the right or the project may have gone while the tracker answered.
        const { projectId } = connections.admit(accountId, id, "write");
        // Together with the issue's id this marks an imported task. If its form changed,
        // `hasSource` would no longer recognise earlier imports, and the next sync would add them
        // all again.
        const source = [provider, settings.base_url].filter(Boolean).join(" ");
        const result = addNew(projectId, source, issues);
        note(id, { last_sync_at: isoDate(now()), last_error: null });
        return result;
      } catch (failure) {
        // `last_sync_at` is left alone and still tells when the last successful sync was. The
        // caller gets the failure as well.
        note(id, { last_error: messageOf(failure) });
        throw failure;
      }
    },
  };
}
