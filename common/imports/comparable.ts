/** Tells which messages two exports of one conversation have in common. */
import { isoTime } from "./conversation.ts";

interface Exported {
  readonly role: string;
  readonly content: string;
  readonly timestamp?: string | null;
}

/** Exports give no ids, so a message is known by its time; placeholders are numbered anew in each import. */
export function toComparable<Message extends Exported>(message: Message) {
  const { role, content, timestamp } = message;
  const time = isoTime(timestamp);
  return {
    message,
    id: time && `${role} ${time}`,
    role,
    content: content.replace(/(\[[A-Z_]+)_\d+\]/g, "$1]"),
  };
}
