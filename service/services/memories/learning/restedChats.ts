/** Reads a Smart chat for facts once it has rested for a minute: the questions that may be read, and each of them once. */
import type { Usage } from "#common/chat/wire.ts";
import { MINUTE_MS } from "#common/periods.ts";
import { isVendorId } from "#common/vendors.ts";
import type { ServiceContext } from "../../../context.ts";
import { Refusal } from "../../../errors.ts";
import { createAccounts } from "../../accounts.ts";
import { isFree, pinOf } from "../../assistant/models.ts";
import { createBudgets } from "../../budgets/budgets.ts";
import { createConversations } from "../../conversations/conversations.ts";
import { createCalls } from "../../ledger/calls.ts";
import { createPreferences } from "../../preferences.ts";
import { createProjects } from "../../projects.ts";
import { createScheduler, type Job } from "../../scheduler.ts";
import { createFactEngine } from "./factEngine.ts";
import { createSaidReader } from "./openSaid.ts";
import { createReadingLog } from "./readingLog.ts";
import { TASK_LENGTH } from "./said.ts";

const KIND = "rested-chat";
export const REST_MS = MINUTE_MS;

/** Whoever has broken off or been too slow may well read them the next time. */
const DECLINED = ["provider_refused", "provider_limit_reached"];

function isDeclinedAtCost(failure: unknown): boolean {
  if (!(failure instanceof Refusal) || !DECLINED.includes(failure.code)) return false;
  const { usage }: { usage?: Usage } = failure.fields;
  return Boolean(usage?.total_tokens);
}

export function createRestedChats({ now, use, onClose }: ServiceContext) {
  const [engine, log, scheduler] = [use(createFactEngine), use(createReadingLog), use(createScheduler)];
  const [conversations, accounts] = [use(createConversations), use(createAccounts)];
  const [preferences, budgets, calls] = [use(createPreferences), use(createBudgets), use(createCalls)];
  const [openSaid, projects] = [use(createSaidReader), use(createProjects)];
  const reading = new Set<string>();
  const closing = new AbortController();
  onClose(() => closing.abort());

  const isOn = (accountId: string) => preferences.getAppPrefs(accountId).remember_from_chats !== false;

  const keyOf = (accountId: string, conversationId: string) => `${accountId} ${conversationId}`;
  function awaitRest(accountId: string, conversationId: string): void {
    const key = keyOf(accountId, conversationId);
    scheduler.schedule({ kind: KIND, key, accountId, dueAt: now() + REST_MS });
  }

  /**
   * Where one could be read, there is a key again, and room in the budget: for those too that could not be read when they
   * rested. Of a service that runs with its user's window, these are the last ones before each end.
   */
  function readWaiting(accountId: string): void {
    for (const id of log.listWaiting(accountId))
      if (scheduler.findDueTime(KIND, keyOf(accountId, id)) === undefined) awaitRest(accountId, id);
  }

  async function read(accountId: string, conversationId: string, restedSince: number): Promise<void> {
    // A later one may still lack its upload, which calls again.
    const turns = log.listTurns(accountId, conversationId).filter(({ at = 0 }) => at <= restedSince);
    const row = conversations.find(accountId, conversationId);
    // Without its upload there is nothing to read yet; the upload calls again.
    if (turns.length === 0 || !row) return;
    const mayRead =
      isOn(accountId) && !row.encrypted && accounts.get(accountId).encryption_mode !== "private";
    if (!mayRead) return log.dropTurns(accountId, conversationId, turns);
    if (budgets.readState(accountId).mode === "critical") return;

    const questions = await openSaid(accountId, conversationId, turns);
    // Saved anew meanwhile: that upload calls again.
    if (!questions) return;
    // Whoever has said once that all mails of a project are to be answered sends them without a word.
    const home = row.project_id ? projects.find(accountId, row.project_id) : undefined;
    const standingTask = home?.system_prompt.trim().slice(0, TASK_LENGTH).toWellFormed() || undefined;
    for (const vendor of new Set(questions.map((question) => question.vendor))) {
      if (!isVendorId(vendor)) continue;
      const messages = log.claim(
        accountId,
        questions.filter((question) => question.vendor === vendor),
      );
      const payers = turns
        .filter((turn) => turn.vendor === vendor)
        .map(({ turnIndex }) => calls.findPayer({ accountId, conversationId, turnIndex, model: "" }));
      const payer = payers.find((one) => one?.paidBy === "own") ?? payers[0];
      // The user's other teams neither pay for it nor see it at their vendor.
      const teamId = (payer?.paidBy === "team" && payer.teamId) || undefined;
      // What is read of a project's chat counts in its budget too. One that was left or deleted meanwhile is none.
      const projectId = payer?.projectId ? projects.find(accountId, payer.projectId)?.id : undefined;
      // Whoever has kept to free models pays for no other one here either.
      const isFreeChat = payers.every((one) => one && isFree({ vendor, modelId: one.modelId }));
      const pin = payer && isFreeChat ? pinOf({ vendor, modelId: payer.modelId }) : undefined;
      try {
        const paidBy = payer?.paidBy;
        const payment = { paidBy, teamId, projectId, pin };
        const told = messages.map((message) => ({ ...message, task: message.task ?? standingTask }));
        await engine.learn({ accountId, vendor, messages: told, ...payment, signal: closing.signal });
      } catch (failure) {
        // A vendor that has read them and declined to answer would do so after each later chat, and charge for it.
        if (isDeclinedAtCost(failure)) continue;
        // Without a key or within a limit the questions wait until another chat can be read.
        log.release(accountId, messages);
        if (failure instanceof Refusal) return;
        throw failure;
      }
    }
    log.dropTurns(accountId, conversationId, turns);
    readWaiting(accountId);
  }

  scheduler.handle(KIND, async ({ key, dueAt }: Job) => {
    const [accountId = "", ...rest] = key.split(" ");
    const conversationId = rest.join(" ");
    if (reading.has(key)) return awaitRest(accountId, conversationId);
    reading.add(key);
    await read(accountId, conversationId, dueAt - REST_MS).finally(() => reading.delete(key));
  });

  // The page uploads the conversation after each turn, so an upload is the chat's latest sign of life.
  conversations.onSaved((accountId, id) => {
    if (log.listTurns(accountId, id).length > 0) awaitRest(accountId, id);
  });

  return { isOn };
}
