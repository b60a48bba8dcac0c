/** Reads imported conversations for facts, on request: newest first, many in one question, with pause and stop. */
import type { ImportReading, UnreadImport } from "#common/api/memory.ts";
import { roundUsd } from "#common/figures.ts";
import type { ExportVendor } from "#common/imports/conversation.ts";
import { MINUTE_MS } from "#common/periods.ts";
import { isKeyVendorId, type KeyVendorId } from "#common/vendors.ts";
import { askPatiently } from "#node/patientAsking.ts";
import { costOf, estimateTokens, listModels } from "#node/vendors/catalogue.ts";
import type { ServiceContext } from "../../../context.ts";
import { badRequest, Refusal, refuse } from "../../../errors.ts";
import { createKeys, type VendorKey } from "../../assistant/keys.ts";
import { createBudgets } from "../../budgets/budgets.ts";
import type { ConversationRow } from "../../conversations/conversations.ts";
import { createNotifications } from "../../notifications/notifications.ts";
import { createAccountPeople } from "../../people.ts";
import { createRecords } from "../../records.ts";
import { createScheduler } from "../../scheduler.ts";
import { createFactEngine, type SaidMessage } from "./factEngine.ts";
import { createSaidReader } from "./openSaid.ts";
import { createReadingLog } from "./readingLog.ts";

/** The assistants whose exports can be imported, with the vendor whose models answered there. */
const VENDORS_OF_TOOLS = {
  chatgpt: "openai",
  claude: "anthropic",
  gemini: "google",
  deepseek: "deepseek",
  grok: "xai",
  perplexity: "perplexity",
  copilot: "openai",
} as const satisfies Record<Exclude<ExportVendor, "corvane">, KeyVendorId>;
const VENDOR_OF_TOOL = new Map<string, KeyVendorId>(Object.entries(VENDORS_OF_TOOLS));

const KIND = "memory-import-reading";
/** What one question holds, in characters of the user's own words. */
const BATCH_LENGTH = 16_000;
const BATCH_CONVERSATIONS = 40;
const SHRINKING = 7;
/** Of a question that goes through without one of its conversations. */
const DECLINED = ["provider_refused", "too_long"];
const MOST_DECLINED = 3;
const SAMPLE = 40;
/** What stands around the words of a question, and what a conversation's facts take in the answer. */
const FRAME_CHARACTERS = 3_000;
const FACT_TOKENS = 40;
/** The short questions by which what was found is compared with what is known. */
const COMPARISONS = 2;
const WATCHDOG_MS = 15 * MINUTE_MS;

const cheapestOf = (vendor: KeyVendorId) =>
  listModels()
    .filter((model) => model.vendor === vendor && !model.deprecated && !model.free && model.pricing)
    .sort((a, b) => costOf(a, 1_000, 1_000) - costOf(b, 1_000, 1_000))[0];

type Start = Pick<ImportReading, "tool" | "vendor"> & { readonly team_id?: string | undefined };

export function createImportReading({ db, now, use, onClose }: ServiceContext) {
  const [engine, log, scheduler] = [use(createFactEngine), use(createReadingLog), use(createScheduler)];
  const [openSaid, records] = [use(createSaidReader), use(createRecords)];
  const [keys, budgets, { teams }] = [use(createKeys), use(createBudgets), use(createAccountPeople)];
  const notifications = use(createNotifications);
  // What went on with a model on this computer is for no vendor.
  const UNREAD = `account_id = $accountId AND encrypted = 0 AND tool = coalesce($tool, tool) AND id NOT IN (
    SELECT conversation_id FROM local_conversations WHERE account_id = $accountId) AND NOT EXISTS (
    SELECT 1 FROM read_conversations AS done WHERE done.account_id = conversations.account_id AND conversation_id = id)`;
  const countUnread = db.prepare<[object], { tool: string; count: number }>(
    `SELECT tool, count(*) AS count FROM conversations WHERE ${UNREAD} GROUP BY tool ORDER BY 2 DESC`,
  );
  const newestUnread = db.prepare<[object], ConversationRow>(
    `SELECT * FROM conversations WHERE ${UNREAD} ORDER BY updated_at DESC, key DESC LIMIT $limit`,
  );

  const running = new Map<string, AbortController>();
  let isClosed = false;
  onClose(() => {
    isClosed = true;
    for (const stop of running.values()) stop.abort();
  });

  const find = (accountId: string) => records.find<ImportReading>(accountId, KIND);
  function change(accountId: string, fields: Partial<ImportReading>): ImportReading {
    const { reason: _, ...earlier } = records.get<ImportReading>(accountId, KIND);
    const reading = { ...earlier, ...fields };
    records.put(accountId, KIND, reading);
    return reading;
  }

  const lengthOf = (messages: readonly SaidMessage[]) =>
    messages.reduce((sum, { words }) => sum + words.certain.length + words.doubtful.length, 0);

  async function nextBatch(accountId: string, tool: string, most: number) {
    const rows: ConversationRow[] = [];
    const messages: SaidMessage[] = [];
    let length = 0;
    for (const row of newestUnread.all({ accountId, tool, limit: most })) {
      const said = (await openSaid(accountId, row.id)) ?? [];
      length += lengthOf(said);
      if (rows.length > 0 && length > BATCH_LENGTH) break;
      rows.push(row);
      // What was asked for before tells whose words a text holds.
      messages.push(...said.map((message) => ({ ...message, chat: rows.length })));
    }
    return { rows, messages };
  }

  /** Answers how many conversations were read; none when all are. */
  async function readBatch(
    accountId: string,
    reading: ImportReading,
    signal: AbortSignal,
    most: number,
  ): Promise<number> {
    const { rows, messages } = await nextBatch(accountId, reading.tool, most);
    signal.throwIfAborted();
    if (rows.length === 0) return 0;
    if (budgets.readState(accountId).mode === "critical")
      throw refuse(402, "budget_exceeded", "Your budget for this month is nearly spent.");
    if (reading.paid_by === "own") keys.extendLoan(accountId);
    const unread = log.claim(accountId, messages);
    try {
      const vendor = reading.vendor as KeyVendorId;
      const { stored, waiting, costUsd } = await engine.learn({
        accountId,
        vendor,
        paidBy: reading.paid_by,
        teamId: reading.team?.id,
        messages: unread,
        signal,
      });
      for (const { id } of rows) log.markConversation(accountId, id);
      const latest = records.get<ImportReading>(accountId, KIND);
      change(accountId, {
        read: latest.read + rows.length,
        stored: latest.stored + stored,
        waiting: latest.waiting + waiting,
        cost_usd: roundUsd(latest.cost_usd + costUsd),
      });
      return rows.length;
    } catch (failure) {
      log.release(accountId, unread);
      throw failure;
    }
  }

  /**
   * It takes hours, and its user has left the page. A vendor or a line that is away for a moment must not end it, nor an answer
   * that breaks off: the next try costs next to nothing.
   */
  const readPatiently = (accountId: string, reading: ImportReading, signal: AbortSignal, most: number) =>
    askPatiently(() => readBatch(accountId, reading, signal, most), signal);

  /**
   * A vendor's filter can decline a question for one conversation in it, and one can be longer than any model reads. It is
   * found by ever smaller questions, and left out. Where several in a row are declined alone, the reason is another one.
   */
  async function readAll(accountId: string, signal: AbortSignal): Promise<void> {
    let most = BATCH_CONVERSATIONS;
    let declined = 0;
    for (let reading = find(accountId); reading?.state === "running"; reading = find(accountId))
      try {
        if ((await readPatiently(accountId, reading, signal, most)) === 0)
          change(accountId, { state: "done" });
        most = Math.min(most * SHRINKING, BATCH_CONVERSATIONS);
        declined = 0;
      } catch (failure) {
        const isDeclined = failure instanceof Refusal && DECLINED.includes(failure.code);
        if (!isDeclined || declined === MOST_DECLINED) throw failure;
        if (most === 1) {
          declined++;
          const declinedOne = newestUnread.get({ accountId, tool: reading.tool, limit: 1 });
          log.markConversation(accountId, declinedOne?.id ?? "");
          change(accountId, { read: reading.read + 1 });
        }
        most = Math.ceil(most / SHRINKING);
      }
  }

  async function run(accountId: string): Promise<void> {
    // Goes on after a restart of the service. Each look plans the next one.
    scheduler.schedule({ kind: KIND, key: accountId, accountId, dueAt: now() + WATCHDOG_MS });
    if (running.has(accountId)) return;
    const stop = new AbortController();
    running.set(accountId, stop);
    try {
      await readAll(accountId, stop.signal);
    } catch (failure) {
      if (stop.signal.aborted || find(accountId)?.state !== "running") return;
      const reason = failure instanceof Refusal ? failure.message : "Something went wrong. Try to go on.";
      change(accountId, { state: "paused", reason });
      // Its user has left the page, and takes all for read.
      notifications.notify(accountId, {
        kind: "run_result",
        title: "The reading of your imported conversations has paused",
        body: `${reason} “Continue”, under Memory, goes on from there.`,
        path: "/app/memory",
      });
    } finally {
      running.delete(accountId);
      if (!isClosed && find(accountId)?.state !== "running") scheduler.cancel(KIND, accountId);
      // The user went on before the pause had taken effect.
      else if (!isClosed && stop.signal.aborted) void run(accountId);
    }
  }
  scheduler.handle(KIND, ({ key }) => run(key));

  /** How much the user says in a conversation, from a sample of the newest ones. */
  async function weigh(accountId: string, tool: string): Promise<number> {
    const sample = newestUnread.all({ accountId, tool, limit: SAMPLE });
    let length = 0;
    for (const { id } of sample) length += lengthOf((await openSaid(accountId, id)) ?? []);
    return length / Math.max(sample.length, 1);
  }

  function estimate(count: number, length: number, vendor: KeyVendorId): number {
    const model = cheapestOf(vendor);
    if (!model) return 0;
    const batches = Math.ceil(Math.max(count / BATCH_CONVERSATIONS, (count * length) / BATCH_LENGTH));
    const questions = batches * (1 + COMPARISONS);
    const input = estimateTokens(count * length + questions * FRAME_CHARACTERS);
    return costOf(model, input, 2 * count * FACT_TOKENS);
  }

  const findTeam = (accountId: string, key: VendorKey | undefined) => {
    const team = key?.teamId && teams.list(accountId).find(({ id }) => id === key.teamId);
    return team ? { id: team.id, name: team.name } : undefined;
  };

  return {
    find,

    async listUnread(accountId: string): Promise<UnreadImport[]> {
      const found = keys.resolve({ accountId });
      const keyed = found.map(({ vendor }) => vendor).filter(isKeyVendorId);
      const imports: UnreadImport[] = [];
      for (const { tool, count } of countUnread.all({ accountId, tool: null })) {
        const answering = VENDOR_OF_TOOL.get(tool);
        if (!answering) continue;
        const vendors = [...new Set([answering, ...keyed])].filter((vendor) => cheapestOf(vendor));
        // Read once for all vendors.
        const length = await weigh(accountId, tool);
        const estimates = vendors.map((vendor) => ({
          vendor,
          cost_usd: estimate(count, length, vendor),
          team: findTeam(
            accountId,
            found.find((key) => key.vendor === vendor),
          ),
        }));
        imports.push({ tool, conversations: count, estimates });
      }
      return imports;
    },

    start(accountId: string, { tool, vendor, team_id: teamId }: Start): ImportReading {
      if (!isKeyVendorId(vendor) || !VENDOR_OF_TOOL.has(tool)) throw badRequest("Choose who reads them.");
      const paused = find(accountId);
      if (paused?.state === "running") return paused;
      const key = keys
        .resolve({ accountId, teamId, paidBy: teamId ? "team" : undefined })
        .find((one) => one.vendor === vendor);
      const team = findTeam(accountId, key);
      if (teamId && !team)
        throw badRequest("That team's key is no longer there. Choose anew who reads them.");
      const [unread] = countUnread.all({ accountId, tool });
      const isSame = paused?.state === "paused" && paused.tool === tool && paused.vendor === vendor;
      const none = { read: 0, stored: 0, waiting: 0, cost_usd: 0 };
      const reading: ImportReading = {
        ...(isSame ? paused : none),
        ...{ tool, vendor, state: "running" },
        // While the page is closed its keys go, and no other's takes their place. A team's must have been named.
        paid_by: key && (teamId || key.source !== "team") ? key.source : "own",
        team: teamId ? team : undefined,
        total: (isSame ? paused.read : 0) + (unread?.count ?? 0),
      };
      delete reading.reason;
      records.put(accountId, KIND, reading);
      void run(accountId);
      return reading;
    },

    end(accountId: string, state: "paused" | "stopped"): ImportReading | null {
      const reading = find(accountId);
      if (reading?.state !== "running" && reading?.state !== "paused") return reading ?? null;
      const ended = change(accountId, { state });
      running.get(accountId)?.abort();
      return ended;
    },
  };
}
