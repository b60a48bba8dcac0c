/** A conversation as the models get it, whatever their vendor. */

/** A picture or a PDF. */
export interface MediaFile {
  readonly name: string;
  readonly mediaType: string;
  readonly base64: string;
  /** A PDF's text. It goes to a model that reads no PDFs. */
  readonly text?: string | undefined;
  /** Of a PDF whose text is known. */
  readonly pageCount?: number | undefined;
  /** Sent along again with a later question. Where a model can't read it, the question goes without it. */
  readonly isEarlier?: boolean | undefined;
}

export interface Message {
  readonly role: "user" | "assistant";
  readonly content: string;
  readonly files?: readonly MediaFile[];
}

export const isPdf = ({ mediaType }: Pick<MediaFile, "mediaType">): boolean =>
  mediaType === "application/pdf";

/** Vendors refuse a conversation that the assistant opens, and some refuse two turns of one side in a row. */
export function toAlternatingTurns(messages: readonly Message[]): Message[] {
  const turns: Message[] = [];
  for (const message of messages) {
    const last = turns.at(-1);
    if (last?.role === message.role)
      turns[turns.length - 1] = {
        role: last.role,
        content: `${last.content}\n\n${message.content}`,
        files: [...(last.files ?? []), ...(message.files ?? [])],
      };
    else if (last || message.role === "user") turns.push(message);
  }
  return turns;
}
