/** Brings a scheduled run's result to its owner: as a notification, and by mail where the routine asks for it. */
import { ROUTINE_INPUTS } from "#common/dwp/document.ts";
import { HOUR_MS, MINUTE_MS } from "#common/periods.ts";
import { quoteBeginning } from "#common/splitText.ts";
import { messageOf } from "#node/errors.ts";
import type { RoutineDocument } from "#node/routines/document.ts";
import { postToWebhook, requireWebhookUrl } from "#node/routines/webhook.ts";
import type { ServiceContext } from "../../../context.ts";
import { badRequest, refuse } from "../../../errors.ts";
import { createMailbox } from "../../../services/mailbox.ts";
import { createNotifications } from "../../../services/notifications/notifications.ts";
import { createScheduler } from "../../../services/scheduler.ts";
import { findNextTime } from "../schedules.ts";
import { createRoutineStore, type RoutineRunRecord, type StoredRoutine } from "./store.ts";

const JOB_KIND = "routine-delivery";
const OVERDUE_KIND = "routine-overdue";
/** A computer that has just been switched on takes its runs within minutes. */
const PATIENCE_MS = HOUR_MS;
/** A service that was off or asleep itself often wakes together with the computer that it would miss. */
const WAKING_MS = 10 * MINUTE_MS;
/** What fails again within that time, and for the same reason, is mailed once. */
const FREQUENT_MS = 3 * HOUR_MS;
const CHANNELS = ["email", "notification", "webhook"];
const QUIET_HOURS = /^([01]?\d|2[0-3]):([0-5]\d) ?- ?([01]?\d|2[0-3]):([0-5]\d)$/;
const NOTICE_LENGTH = 2_000;
const MAILED_ENOUGH = "This was not sent by mail: you have had as many mails today as an account can get.";
const UNCONFIRMED = "This was not sent by mail, because your email address is not confirmed yet.";

export function requireDeliverable({ deliveries, quietHours, webhookUrl = "" }: RoutineDocument): void {
  const other = deliveries.find((type) => !CHANNELS.includes(type));
  if (other)
    throw badRequest(
      `This service cannot deliver by ${other}. Under "delivery" write "type: notification", "type: email" or "type: webhook".`,
    );
  if (deliveries.includes("webhook")) requireWebhookUrl(webhookUrl);
  if (quietHours && !QUIET_HOURS.test(quietHours))
    throw badRequest('"quiet_hours" must look like "22:00-07:00".');
}

/** The end of the quiet hours while they last, in the routine's time zone; otherwise `now`. */
function findDeliveryTime({ quietHours = "", timezone }: RoutineDocument, now: number): number {
  const [, fromHour, fromMinute, toHour, toMinute] = QUIET_HOURS.exec(quietHours) ?? [];
  if (!fromHour) return now;
  const start = findNextTime({ cron: `${fromMinute} ${fromHour} * * *`, timezone }, now) ?? now;
  const end = findNextTime({ cron: `${toMinute} ${toHour} * * *`, timezone }, now) ?? now;
  return end < start ? end : now;
}

const pathOf = (routineId: string, runId: string) => `/app/routines?routine=${routineId}&run=${runId}`;

/** What others would not know without this result. */
const readsOwnData = ({ inputs }: RoutineDocument) =>
  inputs.some(({ type }) => ROUTINE_INPUTS[type] !== null);

const describeHeld = (routine: StoredRoutine) => {
  const reason = readsOwnData(routine)
    ? "It draws on what your account knows"
    : "The routine was switched off after this run";
  return `${reason}, so ${new URL(routine.webhookUrl ?? "").host} gets it only once you have read it and send it.`;
};

export function createRoutineDelivery({ now, log, use }: ServiceContext) {
  const [store, scheduler] = [use(createRoutineStore), use(createScheduler)];
  const [notifications, mailbox] = [use(createNotifications), use(createMailbox)];

  /** Another server gets to read it. */
  const post = ({ webhookUrl = "", dwpId }: StoredRoutine, { id, status, text }: RoutineRunRecord) =>
    postToWebhook(webhookUrl, { routine: dwpId, run_id: id, status, text });

  function postInBackground(routine: StoredRoutine, run: RoutineRunRecord): void {
    const { accountId, name, id } = routine;
    post(routine, run)
      .catch((failure: Error) => {
        // Its receiver may be back a moment later.
        store.setHeld(accountId, run.id, true);
        notifications.notify(accountId, {
          kind: "run_result",
          title: `${name} could not be delivered`,
          body: `${failure.message} “Send it”, above the result, tries again.`,
          path: pathOf(id, run.id),
        });
      })
      .catch((failure) => log(`A notice was not stored: ${messageOf(failure)}`));
  }

  /**
   * Who gets a routine's results by mail looks for them there, and learns there too why one is missing. Never goes to an
   * address that the document names: an imported routine could mail the account's memory to anybody.
   */
  function tellOwner(
    { accountId, deliveries }: StoredRoutine,
    {
      title,
      subject = title,
      text,
      path,
    }: { title: string; subject?: string | undefined; text: string; path: string },
    { note, isKnown = false }: { note?: string | false; isKnown?: boolean } = {},
  ): void {
    const wantsMail = !isKnown && deliveries.includes("email");
    const mayMail = wantsMail && mailbox.mayWriteTo(accountId);
    const isMailed =
      mayMail &&
      mailbox.sendToOwner(accountId, { subject, text: [text, note].filter(Boolean).join("\n\n"), path });
    const notes = [note, wantsMail && !isMailed && (mayMail ? MAILED_ENOUGH : UNCONFIRMED)];
    notifications.notify(accountId, {
      kind: "run_result",
      title,
      body: [quoteBeginning(text, NOTICE_LENGTH), ...notes].filter(Boolean).join("\n\n"),
      path,
      isMailed,
    });
  }

  /** Whoever has an hourly routine needs no mail each hour until its key is replaced. */
  function hasJustFailedSo(routine: StoredRoutine, { status, text, startedAt }: RoutineRunRecord): boolean {
    const before = store.listRuns(routine, 10).find((run) => run.startedAt < startedAt);
    return (
      status === "error" &&
      before?.text === text &&
      Date.parse(startedAt) - Date.parse(before.startedAt) < FREQUENT_MS
    );
  }

  function send(accountId: string, runId: string): void {
    const run = store.findRun(accountId, runId);
    const routine = run && store.find(accountId, run.routineId);
    if (!routine) return;
    const isSuccess = run.status === "success";
    const isPosted = isSuccess && routine.deliveries.includes("webhook") && routine.webhookUrl !== undefined;
    // An update that sends results elsewhere switches the routine off, and this result is from before it.
    const isHeld = isPosted && (readsOwnData(routine) || !routine.enabled);
    if (isHeld) store.setHeld(accountId, runId, true);
    const { text } = run;
    const path = pathOf(routine.id, runId);
    const titles = isSuccess
      ? { title: routine.name, subject: routine.subject }
      : { title: `${routine.name} failed` };
    const isKnown = hasJustFailedSo(routine, run);
    tellOwner(routine, { ...titles, text, path }, { note: isHeld && describeHeld(routine), isKnown });
    if (isPosted && !isHeld) postInBackground(routine, run);
  }
  scheduler.handle(JOB_KIND, ({ accountId, key }) => send(accountId ?? "", key));
  scheduler.handle(OVERDUE_KIND, (job) => {
    const routine = store.find(job.accountId ?? "", job.key);
    if (!routine?.runner || !routine.dueAt || routine.dueAt > now()) return;
    if (now() - job.dueAt > WAKING_MS) return scheduler.schedule({ ...job, dueAt: now() + WAKING_MS });
    // Like the result itself, the word that it is missing lets people sleep.
    const tellAt = findDeliveryTime(routine, now());
    if (tellAt > now()) return scheduler.schedule({ ...job, dueAt: tellAt });
    tellOwner(routine, {
      title: `${routine.name} has not run yet`,
      text: `It waits for the computer “${routine.runner.name}”, which is off, offline, signed out or in Local only. “Run at the service” lets it run without that computer.`,
      path: `/app/routines?routine=${routine.id}`,
    });
  });

  return {
    tellOwner,
    deliver(routine: StoredRoutine, runId: string): void {
      const dueAt = findDeliveryTime(routine, now());
      if (dueAt > now())
        scheduler.schedule({ kind: JOB_KIND, key: runId, dueAt, accountId: routine.accountId });
      else send(routine.accountId, runId);
    },
    /** Tells the owner once when the computer that keeps the routine's schedule does not take a run in time. */
    watchComputer({ accountId, id, dueAt }: StoredRoutine): void {
      if (dueAt === undefined) scheduler.cancel(OVERDUE_KIND, id);
      else scheduler.schedule({ kind: OVERDUE_KIND, key: id, dueAt: dueAt + PATIENCE_MS, accountId });
    },
    /** Once for the run that was in the way, however many it has kept from starting. */
    tellLeftOut: ({ accountId, name, id }: StoredRoutine, earlierRunId: string): void =>
      notifications.notify(accountId, {
        kind: "run_result",
        title: `A run of ${name} was left out`,
        body: "The one before it was still under way.",
        path: `/app/routines?routine=${id}`,
        onceKey: `held up by ${earlierRunId}`,
      }),
    /** The user has read the result, and lets it go. Resolves when the other server has it; otherwise it waits on. */
    async release(accountId: string, runId: string): Promise<void> {
      const run = store.findRun(accountId, runId);
      const routine = run && store.find(accountId, run.routineId);
      if (!run || !routine?.webhookUrl || !store.setHeld(accountId, runId, false))
        throw refuse(409, "not_waiting", "This result does not wait to be sent any more.");
      await post(routine, run).catch((failure: Error) => {
        store.setHeld(accountId, runId, true);
        throw refuse(422, "not_delivered", `${failure.message} Try again later.`);
      });
    },
  };
}
