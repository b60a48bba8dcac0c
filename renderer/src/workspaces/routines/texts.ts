/** How routines and their runs read. */
import { ROUTINE_INPUTS } from "#common/dwp/document.ts";
import type { Result } from "../../lib/bridge/index.ts";
import { formatMoney } from "../../lib/format.ts";

type Routine = Result<"routines.list">["routines"][number];

/**
 * Amounts are kept in cents and shown in whole units: 250 becomes 2.5, and a missing one 0.
 */
export const centsText = (cents: number | undefined): string => formatMoney((cents ?? 0) / 100);

/**
 * The position is the number that a cron schedule uses for the day, with 0 for Sunday.
 */
const DAYS = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"];

/** The usual schedules in words; any other one as it is written. */
export function scheduleText(schedule: string): string {
  // Handled apart because the pattern below wants a number for the hour.
  if (schedule.trim() === "0 * * * *") return "Every hour";
  // Takes minute, hour, day of the month and days of the week; the month has to be `*`. Without a
  // match all four are empty. `5 9 * * 1,3` gives “Monday, Wednesday at 9:05”.
  const [, minute = "", hour = "", date = "", day = ""] =
    /^(\d{1,2}) (\d{1,2}) (\*|\d{1,2}) \* (\*|1-5|[0-6](?:,[0-6])*)$/.exec(schedule.trim()) ?? [];
  // With both a date and weekdays, cron runs on either, which no phrase below says, so it is shown
  // as written. An empty schedule reads “Manual”.
  if (!minute || (date !== "*" && day !== "*")) return schedule || "Manual";
  const time = `at ${hour}:${minute.padStart(2, "0")}`;
  // Has to come before the daily case, since a monthly schedule has `*` for the weekday too.
  if (date !== "*") return `Monthly on day ${date} ${time}`;
  if (day === "*") return `Daily ${time}`;
  if (day === "1-5") return `Weekdays ${time}`;
  return `${day
    .split(",")
    .map((at) => DAYS[Number(at)])
    .join(", ")} ${time}`;
}

/** Where the schedule runs, short enough for the list. */
export function runnerText({ runner, runnerName }: Routine): string {
  if (runner === "service") return "at the service";
  // A routine without a runner falls through to this computer.
  return runner === "other-computer" ? `on ${runnerName ?? "another computer"}` : "on this computer";
}

export function runnerNote(routine: Routine): string {
  if (!routine.runner) return "Runs on this computer, and is kept here only.";
  const needed =
    routine.runner === "service" ? ", with a vendor key that it has: those of this computer stay here" : "";
  // Only the account knows what was spent.
  if (routine.runner === "service" && routine.reads?.includes(ROUTINE_INPUTS.spending))
    return `Runs at the service${needed}. A preview runs there too.`;
  const rest =
    routine.runner === "this-computer"
      ? ", while it reaches your account. Its results are kept in your account"
      : `${needed}. A preview runs here, with this computer’s keys, and is kept in your account`;
  return `Runs ${runnerText(routine)}${rest}, unless it draws on conversations that lie only here or Private memory is on.`;
}

/**
 * An empty time means that there is none to show.
 */
export const runTime = (startedAt: string): string =>
  startedAt ? new Date(startedAt).toLocaleString() : "Not scheduled";

export const exportName = (id: string): string => `${id.replace(/[^A-Za-z0-9_-]/g, "-")}.dwq.yml`;
