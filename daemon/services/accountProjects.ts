/** The projects of the signed-in account. They lie with its service; a copy answers here while that is out of reach. */
import { createInOrder } from "#common/inOrder.ts";
import { asRecord, capList, cutText, textList } from "#common/normalise.ts";
import { isoDate } from "#node/commands.ts";
import type { AccountService } from "./accountService.ts";
import type { Documents } from "./documents.ts";
import type { Project, ProjectFields } from "./ownProjects.ts";
import type { Session } from "./session.ts";

interface Copy {
  readonly projects: readonly Project[];
  readonly cachedAt?: string;
}

const COPY = "account-projects";
const NONE: Copy = { projects: [] };
/** The window waits a second and a half, and should get the copy rather than nothing. */
const READ_TIMEOUT_MS = 1_000;

function projectOf(value: unknown): Project {
  const listed = asRecord(value);
  return {
    id: cutText(listed.id, 64),
    title: cutText(listed.title, 200),
    systemPrompt: cutText(listed.system_prompt, 32_000),
    memoryScopeIds: textList(listed.memory_scope_ids, 100, 256),
    preferredVendors: textList(listed.preferred_vendors, 20, 64),
    active: listed.is_active === true,
    synced: true,
    teamName: cutText(listed.team_name, 200) || undefined,
    updatedAt: cutText(listed.updated_at, 64),
  };
}

const bodyOf = ({ title, systemPrompt, memoryScopeIds, preferredVendors }: Partial<ProjectFields>) => ({
  title,
  system_prompt: systemPrompt,
  memory_scope_ids: memoryScopeIds && [...memoryScopeIds],
  preferred_vendors: preferredVendors && [...preferredVendors],
});

export function createAccountProjects(options: {
  documents: Documents;
  session: Session;
  accountService: AccountService;
  now: () => number;
}) {
  const { documents, session, accountService, now } = options;
  const answers = createInOrder();

  /** Every list of a user without an account comes here, and should not write to the disk. */
  function forget(): void {
    answers.dropEarlier();
    if (documents.get(COPY, NONE).cachedAt) documents.set(COPY, NONE);
  }
  session.onChange(forget);

  /** Whether the copy is current now. */
  async function refresh(): Promise<boolean> {
    const isNewest = answers.begin();
    const signal = AbortSignal.timeout(READ_TIMEOUT_MS);
    const reply = await accountService.ask("GET /v1/projects", { signal }).catch(() => undefined);
    if (!reply) return false;
    const projects = capList(reply.projects, 1_000, projectOf).sort((a, b) =>
      b.updatedAt.localeCompare(a.updatedAt),
    );
    if (isNewest()) documents.set(COPY, { projects, cachedAt: isoDate(now()) });
    return true;
  }

  async function thenRefresh(change: Promise<void>): Promise<void> {
    await change;
    await refresh();
  }

  /**
   * Questions go by the copy, and over a slow line no new list may come: what the account has taken holds here at once. A list
   * that was asked for before would bring back what stood there.
   */
  function changeCopy(change: (projects: readonly Project[]) => readonly Project[]): void {
    answers.dropEarlier();
    const { projects, ...copy } = documents.get(COPY, NONE);
    documents.set(COPY, { ...copy, projects: change(projects) });
  }
  const activateHere = (id?: string): void =>
    changeCopy((projects) => projects.map((project) => ({ ...project, active: project.id === id })));
  const dropHere = (id: string): void =>
    changeCopy((projects) => projects.filter((project) => project.id !== id));
  const { ask, askToAdd } = accountService;

  return {
    refresh,
    forget,
    /** A chat may ask before any list has shown that the session ended with the last daemon. */
    copy: (): Copy => (session.isSignedOut() ? NONE : documents.get(COPY, NONE)),
    async create(fields: ProjectFields): Promise<string> {
      const body = { ...bodyOf(fields), title: fields.title };
      const made = projectOf((await askToAdd("POST /v1/projects", { body })).project);
      changeCopy((projects) => [made, ...projects.filter(({ id }) => id !== made.id)]);
      await refresh();
      return made.id;
    },
    /** The copy goes along, so that what was changed elsewhere meanwhile stays. */
    async update(id: string, changes: Partial<ProjectFields>) {
      const known = documents.get(COPY, NONE).projects.find((project) => project.id === id);
      const body = { ...bodyOf(changes), ...(known && { base: bodyOf(known) }) };
      try {
        await ask("PATCH /v1/projects/:id", { params: { id }, body });
        changeCopy((projects) =>
          projects.map((project) => (project.id === id ? { ...project, ...changes } : project)),
        );
      } finally {
        await refresh();
      }
    },
    activate: (id: string) =>
      thenRefresh(ask("POST /v1/projects/:id/activate", { params: { id } }).then(() => activateHere(id))),
    deactivate: () => thenRefresh(ask("POST /v1/projects/deactivate").then(() => activateHere())),
    /** Chooses a project, or none, on this computer alone. The next answer of the account puts its own choice in place. */
    activateHere,
    remove: (id: string) =>
      thenRefresh(ask("DELETE /v1/projects/:id", { params: { id } }).then(() => dropHere(id))),
  };
}
