/** What the history says about a conversation. */
const HISTORY_SOURCE_LABELS: Record<string, string> = { capture: "Live capture", cloud: "Synced" };

export const sourceLabel = (source: string): string => HISTORY_SOURCE_LABELS[source] ?? "On this device";

/** Today's conversations show their time, all others their day. */
export function formatHistoryRowTime(timestamp: number, now = new Date()): string {
  const time = new Date(timestamp);
  if (Number.isNaN(time.getTime())) return "";
  return time.toDateString() === now.toDateString()
    ? time.toLocaleTimeString([], { hour: "2-digit", minute: "2-digit" })
    : time.toLocaleDateString([], { month: "short", day: "numeric" });
}
