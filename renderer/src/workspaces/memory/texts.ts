/** What the history says about a conversation. */
const HISTORY_SOURCE_LABELS: Record<string, string> = { capture: "Live capture", cloud: "Synced" };

/**
 * Making a format takes far longer than using it, and a list has a time in every row. The first row makes them: made with
 * the module, they would hold up the window's start.
 */
const createFormats = () => ({
  zoneOffset: new Date().getTimezoneOffset(),
  timeOfDay: new Intl.DateTimeFormat([], { hour: "2-digit", minute: "2-digit" }),
  day: new Intl.DateTimeFormat([], { month: "short", day: "numeric" }),
  dayOfEarlierYear: new Intl.DateTimeFormat([], { year: "numeric", month: "short", day: "numeric" }),
});
let formats: ReturnType<typeof createFormats> | undefined;

/** Paired devices share the window's own chats; what was captured or imported stays where it is. */
export function placeLabel(
  { source, shared }: { source: string; shared?: boolean },
  isPaired: boolean,
): string {
  // What another device has said counts as synced as well, but no account has it.
  const place = shared && source === "cloud" ? "local" : source;
  if (isPaired && place !== "cloud") {
    if (shared) return "Shared with your devices";
    if (place !== "capture") return "Only on this device";
  }
  return HISTORY_SOURCE_LABELS[place] ?? "On this device";
}

/** Today's conversations show their time, all others their day, and those of earlier years the year too. */
export function formatHistoryRowTime(timestamp: number, now = new Date()): string {
  const time = new Date(timestamp);
  if (Number.isNaN(time.getTime())) return "";
  // A format keeps the time zone that it was made in.
  if (formats?.zoneOffset !== new Date().getTimezoneOffset()) formats = createFormats();
  if (time.toDateString() === now.toDateString()) return formats.timeOfDay.format(time);
  const isThisYear = time.getFullYear() === now.getFullYear();
  return (isThisYear ? formats.day : formats.dayOfEarlierYear).format(time);
}
