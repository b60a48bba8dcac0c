/** The inspector's Logs view. It grows while an answer streams, so rows that stand are never drawn again. */
import "./inspector.css";
import { memo } from "react";
import { type SessionLogEntry, sessionLogStore } from "../../lib/inspector/sessionLog.ts";

/**
 * The three keys are the entry types a row can show; LogRow looks a type up here before using it.
 */
const SESSION_LOG_BADGES = { info: "INFO", warn: "WARN", error: "ERR" } as const;

/**
 * Built once and shared by the rows, since creating a formatter costs far more than calling
 * format.
 */
const clock = new Intl.DateTimeFormat(undefined, { hour: "2-digit", minute: "2-digit", second: "2-digit" });

export function SessionLogView() {
  const entries = sessionLogStore((state) => state.entries);
  return (
    <section>
      <h2>Session log{entries.length > 0 && ` · ${entries.length}`}</h2>
      {entries.length === 0 ? (
        <p className="note">
          No activity yet this session. Send a message and the routing, memory, policy, and cost events for
          each turn appear here.
        </p>
      ) : (
        <ol className="session-log">
          {entries.map((entry) => (
            <LogRow key={entry.id} entry={entry} />
          ))}
        </ol>
      )}
    </section>
  );
}

/**
 * memo compares entry by reference, so an entry must be replaced by a new object, not changed in
 * place, for its row to be drawn anew.
 */
const LogRow = memo(function LogRow({ entry }: { entry: SessionLogEntry }) {
  // Object.hasOwn ignores inherited names, so a type such as "toString" falls back to "info"
  // instead of finding a method.
  const type = Object.hasOwn(SESSION_LOG_BADGES, entry.type) ? entry.type : "info";
  return (
    <li className={`session-log__${type}`}>
      <time dateTime={entry.ts}>{clock.format(new Date(entry.ts))}</time> <b>{SESSION_LOG_BADGES[type]}</b>
      <p>{entry.message}</p>
    </li>
  );
});
