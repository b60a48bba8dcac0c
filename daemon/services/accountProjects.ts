/** The projects of the signed-in account. They lie with its service; a copy answers here while that is out of reach. */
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
    updatedAt: cutText(listed.updated_at, 64),
  };
}

const bodyOf = (fields: Partial<ProjectFields>) => ({
  title: fields.title,
  system_prompt: fields.systemPrompt,
  memory_scope_ids: fields.memoryScopeIds,
  preferred_vendors: fields.preferredVendors,
});

export function createAccountProjects(options: {
  documents: Documents;
  session: Session;
  accountService: AccountService;
  now: () => number;
}) {
  const { documents, session, accountService, now } = options;
  let begun = 0;
  let kept = 0;

  /** An answer that was overtaken, by a later one or by a sign-out, is dropped. */
  function keep(copy: Copy, turn: number): void {
    if (turn < kept) return;
    kept = turn;
    documents.set(COPY, copy);
  }
  /** Every list of a user without an account comes here, and should not write to the disk. */
  function forget(): void {
    kept = ++begun;
    if (documents.get(COPY, NONE).cachedAt) documents.set(COPY, NONE);
  }
  session.onChange(forget);

  /** Whether the copy is current now. */
  async function refresh(): Promise<boolean> {
    const turn = ++begun;
    const signal = AbortSignal.timeout(READ_TIMEOUT_MS);
    const reply = await accountService.ask("/v1/projects", { signal }).catch(() => undefined);
    if (!reply) return false;
    const projects = capList(reply.projects, 1_000, projectOf).sort((a, b) =>
      b.updatedAt.localeCompare(a.updatedAt),
    );
    keep({ projects, cachedAt: isoDate(now()) }, turn);
    return true;
  }

  async function change(method: string, path: string, body?: object) {
    const reply = await accountService.ask(`/v1/projects${path}`, { method, ...(body && { body }) });
    await refresh();
    return reply;
  }
  const pathOf = (id: string) => `/${encodeURIComponent(id)}`;

  return {
    refresh,
    forget,
    /** A chat may ask before any list has shown that the session ended with the last daemon. */
    copy: (): Copy => (session.isSignedOut() ? NONE : documents.get(COPY, NONE)),
    create: async (fields: ProjectFields) =>
      cutText(asRecord((await change("POST", "", bodyOf(fields))).project).id, 64),
    update: (id: string, changes: Partial<ProjectFields>) => change("PATCH", pathOf(id), bodyOf(changes)),
    activate: (id: string) => change("POST", `${pathOf(id)}/activate`),
    deactivate: () => change("POST", "/deactivate"),
    remove: (id: string) => change("DELETE", pathOf(id)),
  };
}
