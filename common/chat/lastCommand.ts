/** "/capability <name>" at the start of a question. Elsewhere in a text, the words may be about the command. */
export const FIRST_COMMAND = /^\s*\/capability +(\S+)\s*/i;

/** No command is as long, and a pasted text may be. */
const SEARCHED_LENGTH = 1_000;

/**
 * The last such command of a conversation, without the request behind it: some playbooks work over several messages, and
 * the service tells their text anew for each. Empty where there is none.
 */
export function listLastCommand(
  messages: readonly { readonly role: string; readonly content: string }[],
): { role: "user"; content: string }[] {
  const commands = messages.flatMap(({ role, content }) =>
    role === "user" ? (FIRST_COMMAND.exec(content.slice(0, SEARCHED_LENGTH))?.[0].trim() ?? []) : [],
  );
  return commands.slice(-1).map((content) => ({ role: "user", content }));
}
