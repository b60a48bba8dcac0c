/** What a conversation shows when it opens, or when its reader asks for earlier messages, is no news: nobody hears it. */

/** Browsers tell a screen reader of changes a little after them, and by then go by how the log is marked. */
const QUIET_MS = 1_000;
const timers = new WeakMap<Element, ReturnType<typeof setTimeout>>();

/** To be called in the same step that changes the log, whose `aria-live` is "polite" otherwise. */
export function muteLog(log: Element | null): void {
  if (!log) return;
  clearTimeout(timers.get(log));
  log.setAttribute("aria-live", "off");
  timers.set(
    log,
    setTimeout(() => log.setAttribute("aria-live", "polite"), QUIET_MS),
  );
}
