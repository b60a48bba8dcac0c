/** The artifacts of the signed-in account. They lie with its service; a copy answers here while that is out of reach. */
import { isDeepStrictEqual } from "node:util";
import { isDwpKind, slugify, TEXT_KIND } from "#common/dwp/artifactForm.ts";
import { createInOrder } from "#common/inOrder.ts";
import { asRecord, capList, cutText, oneOf, textList, trimText } from "#common/normalise.ts";
import { ARTIFACT_KINDS } from "#common/vocabulary.ts";
import type { Ask } from "../services/accountApi.ts";
import type { Services } from "../services.ts";
import type { AccountEntry, Fields } from "./entries.ts";

interface Copy {
  readonly entries: readonly AccountEntry[];
  readonly revision: string;
}

const COPY = "account-artifacts";
const NONE: Copy = { entries: [], revision: "" };
const LIST_LIMIT = 2_000;
/** The window should get the copy rather than wait. */
const READ_TIMEOUT_MS = 3_000;
const WRITE_TIMEOUT_MS = 10_000;
const WINDOW_VERSION = /^\d+\.\d+\.\d+(-[a-z0-9.-]+)?$/;

function webUseOf({ kind, builtin, enabled }: Record<string, unknown>): AccountEntry["webUse"] {
  if (builtin) return kind === "playbook" ? "on-request" : "stored";
  if ((isDwpKind(kind) || kind === "persona") && !enabled) return "switched-off";
  if (kind === "policy" || kind === "guideline") return "applied";
  // The actions that it binds let chats search the web and read the memory.
  if (kind === "pack") return enabled ? "applied" : "stored";
  return kind === TEXT_KIND ? "stored" : "on-request";
}

/** Within the window's narrower limits. Undefined for a kind that the window doesn't have, such as a theme. */
function entryOf(value: unknown): AccountEntry | undefined {
  const listed = asRecord(value);
  const [isText, builtin] = [listed.kind === TEXT_KIND, listed.builtin === true];
  const kind = oneOf(isText ? asRecord(listed.body).label : listed.kind, ARTIFACT_KINDS, undefined);
  if (!kind) return undefined;
  const slug = isText ? cutText(listed.slug, 120) : slugify(cutText(listed.slug, 100)) || kind;
  const version = cutText(listed.version, 32);
  return {
    id: cutText(listed.id, 200),
    // Built-in ones must not use up the names that a user would choose.
    slug: builtin ? `system:${slug}` : slug,
    version: WINDOW_VERSION.test(version) ? version : "0.0.0",
    kind,
    name: trimText(listed.name, 160).trim() || slug,
    description: trimText(listed.description, 1_000).trim(),
    tags: [...new Set(textList(listed.tags, 20, 64))],
    content: typeof listed.source_yaml === "string" ? listed.source_yaml : "",
    status: listed.enabled === true ? "published" : "draft",
    source: cutText(listed.source, 40),
    builtin,
    revision: cutText(listed.revision, 100),
    instructions: cutText(listed.instructions, 100_000),
    webUse: webUseOf(listed),
  };
}

const bodyOf = ({ name, description, tags, content, status }: Fields) => ({
  name,
  description,
  tags: [...tags],
  source_yaml: content,
  enabled: status === "published",
});

export function createAccountArtifacts(
  services: Pick<Services, "documents" | "session" | "accountService" | "accountSync">,
) {
  const { documents, session, accountService, accountSync } = services;
  let copy = documents.get(COPY, NONE);
  const answers = createInOrder();

  function keep(next: Copy): void {
    if (next.revision === copy.revision) return;
    copy = next;
    documents.set(COPY, copy);
  }

  async function pull(ask: Ask, timeoutMs?: number): Promise<void> {
    const [isNewest, known] = [answers.begin(), copy];
    const reply = await ask("GET /v1/artifacts", {
      query: { limit: LIST_LIMIT, known: known.revision },
      ...(timeoutMs && { signal: AbortSignal.timeout(timeoutMs) }),
    });
    const revision = cutText(reply.revision, 100);
    const entries = capList(reply.artifacts, LIST_LIMIT, entryOf);
    if (isNewest()) keep(revision === known.revision ? known : { revision, entries });
  }

  function forget(): void {
    answers.dropEarlier();
    copy = NONE;
    if (documents.get(COPY, NONE).revision) documents.set(COPY, NONE);
  }
  accountSync.addStep({ name: "the library", run: ({ ask }) => pull(ask), forget });

  /** Whether the copy is current now. */
  const refresh = (): Promise<boolean> =>
    pull(accountService.ask, READ_TIMEOUT_MS).then(
      () => true,
      () => false,
    );

  /** Reads the list again also after a refusal, whose reason may be a change from elsewhere. */
  async function thenRefresh<T>(change: Promise<T>): Promise<T> {
    try {
      return await change;
    } finally {
      await refresh();
    }
  }
  const save = async (change: Promise<{ artifact: unknown }>) =>
    entryOf((await thenRefresh(change)).artifact) as AccountEntry;
  const { ask, askToAdd } = accountService;
  const inTime = () => ({ signal: AbortSignal.timeout(WRITE_TIMEOUT_MS) });

  return {
    refresh,
    list: (): readonly AccountEntry[] => (session.isSignedOut() ? [] : copy.entries),
    add(fields: Fields): Promise<AccountEntry> {
      const { kind: label, slug, version } = fields;
      const body = { label, slug, version, ...bodyOf(fields) };
      return save(askToAdd("POST /v1/artifacts/texts", { body, ...inTime() }));
    },
    /** Sends only what the user changed: the window shows a long name or description cut short. */
    update(entry: AccountEntry, fields: Fields, revision = entry.revision): Promise<AccountEntry> {
      const shown: Record<string, unknown> = bodyOf(entry);
      const changes = Object.entries(bodyOf(fields)).filter(
        ([key, value]) => !isDeepStrictEqual(value, shown[key]),
      );
      const body = { ...Object.fromEntries(changes), revision };
      return save(ask("PATCH /v1/artifacts/:id", { params: { id: entry.id }, body, ...inTime() }));
    },
    remove: ({ id }: AccountEntry) =>
      thenRefresh(ask("DELETE /v1/artifacts/:id", { params: { id }, ...inTime() })),
    revoke: ({ id }: AccountEntry) =>
      thenRefresh(ask("POST /v1/artifacts/:id/revoke", { params: { id }, ...inTime() })),
  };
}
