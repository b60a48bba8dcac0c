/** Whose a conversation is: that of the model that has answered last, but for what was asked aside. */

interface Said {
  readonly role?: unknown;
  readonly vendor?: unknown;
  readonly model?: unknown;
  /** Of a question that was asked again for another model. */
  readonly repeats?: unknown;
}

// The window names the vendor beside the model only.
const isFromHere = ({ vendor, model }: Said): boolean =>
  vendor === "ollama" || (typeof model === "string" && model.startsWith("ollama:"));

/**
 * Who asks one question again of a vendor's model has sent it what stood before that question, and nothing that a model on
 * this computer was told later. So these answers don't make the conversation the vendor's.
 */
export function withoutAskedAside<Message extends Said>(messages: readonly Message[]): Message[] {
  let isAside = false;
  let staysHere = false;
  return messages.filter((message) => {
    if (message.role === "user") isAside = Boolean(message.repeats);
    if (message.role !== "assistant" || !(message.vendor || message.model)) return true;
    if (staysHere && isAside && !isFromHere(message)) return false;
    staysHere = isFromHere(message);
    return true;
  });
}
