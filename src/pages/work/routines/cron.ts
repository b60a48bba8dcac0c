/** The schedule preview's own reading of cron: four plain shapes, read leniently. The service reads all of cron. */
import { MINUTE_MS } from "#common/periods.ts";

export type Frequency = "hourly" | "daily" | "weekly" | "monthly" | "custom";

export interface ScheduleState {
  readonly freq: Frequency;
  readonly hour: number;
  readonly minute: number;
  /** Weekdays, 0 for Sunday. */
  readonly dows: readonly number[];
  /** Day of the month. */
  readonly dom: number;
}

export const DEFAULT_CRON = "0 9 * * *";
/**
 * Each step is one minute. The limit ends the search for an expression that never comes true, such
 * as "0 9 32 * *".
 */
const MAX_STEPS = 200_000;

export const SCHEDULE_FREQUENCIES: readonly { value: Frequency; label: string }[] = [
  { value: "hourly", label: "Every hour" },
  { value: "daily", label: "Daily" },
  { value: "weekly", label: "Weekly" },
  { value: "monthly", label: "Monthly" },
  { value: "custom", label: "Custom RFC" },
];

/**
 * The index is the weekday's number as in `Date.getDay()`, and the builder stores it in `dows`, so
 * the order must stay.
 */
export const WEEKDAY_LABELS = ["Sun", "Mon", "Tue", "Wed", "Thu", "Fri", "Sat"];

export function buildCron({
  freq,
  hour = 9,
  minute = 0,
  dows = [],
  dom = 1,
}: Partial<ScheduleState>): string {
  const time = `${Math.floor(minute)} ${Math.floor(hour)}`;
  switch (freq) {
    case "hourly":
      return "0 * * * *";
    case "daily":
      return `${time} * * *`;
    case "weekly":
      // Sorted on a copy, as `dows` is read-only state: [5, 1] gives "1,5". With no day chosen the
      // field would be empty and the expression a field short, so Monday stands in.
      return `${time} * * ${dows.toSorted((a, b) => a - b).join(",") || "1"}`;
    case "monthly":
      // Held within 1 to 31: 40 becomes 31.
      return `${time} ${Math.min(Math.max(dom, 1), 31)} * *`;
    default:
      return DEFAULT_CRON;
  }
}

/** Undefined unless there are five fields and every month is meant. */
function splitFields(expression: unknown) {
  const fields = typeof expression === "string" ? expression.trim().split(/\s+/) : [];
  const [minute = "", hour = "", day = "", month, weekday = ""] = fields;
  return fields.length === 5 && month === "*" ? { minute, hour, day, weekday } : undefined;
}

const leadingNumber = (field: string) => Number.parseInt(field, 10);

/**
 * "1,3" gives [1, 3] and "1-5" gives [1, 2, 3, 4, 5]. Names drop out as NaN, and a backward range
 * such as "5-1" comes out empty, since `Array.from` takes a negative or NaN length as 0.
 */
export function expandWeekdays(field: string): number[] {
  if (!field.includes("-"))
    return field
      .split(",")
      .map(Number)
      .filter((day) => !Number.isNaN(day));
  const [first = 0, last = 0] = field.split("-").map(Number);
  // A range such as 1-999999999 must not fill the memory.
  return Array.from({ length: Math.min(last - first + 1, 1_000) }, (_, offset) => first + offset);
}

export function parseCron(text: unknown): ScheduleState | null {
  const fields = splitFields(text);
  if (!fields) return null;
  const { day, weekday } = fields;
  // Has to come before the numbers are read: the hour "*" is NaN and would end in null below.
  if (fields.minute === "0" && [fields.hour, day, weekday].every((field) => field === "*"))
    return { freq: "hourly", hour: 0, minute: 0, dows: [], dom: 1 };
  const [minute, hour, dom] = [leadingNumber(fields.minute), leadingNumber(fields.hour), leadingNumber(day)];
  if (Number.isNaN(minute) || Number.isNaN(hour)) return null;
  if (day === "*" && weekday === "*") return { freq: "daily", hour, minute, dows: [], dom: 1 };
  if (day === "*") return { freq: "weekly", hour, minute, dows: expandWeekdays(weekday), dom: 1 };
  // An expression that limits both day and weekday, such as "0 9 15 * 1", fits none of the shapes.
  return weekday === "*" && !Number.isNaN(dom) ? { freq: "monthly", hour, minute, dows: [], dom } : null;
}

/** The next times in the browser's time zone; fewer where they lie more than some 139 days ahead. */
export function previewCronRuns(expression: string | undefined, count = 3, now = new Date()): Date[] {
  const fields = splitFields(expression);
  if (!fields) return [];
  const matcherOf = (field: string) => {
    const wanted = leadingNumber(field);
    return (value: number) => field === "*" || value === wanted;
  };
  const [isMinute, isHour, isDay] = [matcherOf(fields.minute), matcherOf(fields.hour), matcherOf(fields.day)];
  const weekdays = fields.day === "*" && fields.weekday !== "*" ? expandWeekdays(fields.weekday) : undefined;
  const thisMinute = Math.floor(now.getTime() / MINUTE_MS);
  const found: Date[] = [];
  // Starts with the next full minute: at 09:00:30, "0 9 * * *" first gives tomorrow's 09:00.
  for (let step = 1; step <= MAX_STEPS && found.length < count; step++) {
    const time = new Date((thisMinute + step) * MINUTE_MS);
    const isTime = isMinute(time.getMinutes()) && isHour(time.getHours());
    if (isTime && isDay(time.getDate()) && (weekdays?.includes(time.getDay()) ?? true)) found.push(time);
  }
  return found;
}

/**
 * `raw` keeps the expression as it was given, also when it was parsed. One that cannot be parsed
 * opens as "custom", with 9:00 and Monday ready for a switch to the builder.
 */
export function initialScheduleState(expression?: string): ScheduleState & { readonly raw: string } {
  const usual = { hour: 9, minute: 0, dows: [1], dom: 1 };
  if (!expression) return { freq: "daily", ...usual, raw: DEFAULT_CRON };
  return { ...(parseCron(expression) ?? { freq: "custom", ...usual }), raw: expression };
}
