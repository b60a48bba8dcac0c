/** "/capability <name>", which starts a playbook or one of the account's own strategies. */
import type { Artifact } from "#common/api/artifacts.ts";
import { FIRST_COMMAND } from "#common/chat/lastCommand.ts";
import { groupBy } from "#common/figures.ts";
import { foldText } from "#common/foldText.ts";

const COMMAND = /(?<!\S)\/capability +(\S+)/gi;
/** Commands and triggers are looked for at the start of a long prompt only. */
export const SEARCHED_LENGTH = 20_000;

/** Every name that a text asks for. */
export const listCommanded = (text: string): string[] =>
  [...text.matchAll(COMMAND)].map(([, name = ""]) => name);

/** The command that a prompt begins with, and the request behind it. */
export function readFirstCommand(prompt: string): { asked: string; request: string } | undefined {
  const [command, asked] = FIRST_COMMAND.exec(prompt.slice(0, SEARCHED_LENGTH)) ?? [];
  return asked === undefined || command === undefined
    ? undefined
    : { asked, request: prompt.slice(command.length) };
}

/** As a command names it, in every script: a slug has Latin letters alone. */
export const commandNameOf = (name: string): string =>
  foldText(name)
    .replace(/[^\p{L}\p{M}\p{N}]+/gu, "-")
    .replace(/^-|-$/g, "");

/**
 * Finds what a command names: whatever has that slug, and only without any whatever is called so. Others may share a name,
 * such as "Code review". One prompt may hold a thousand commands.
 */
export function createNameSearch<T extends Pick<Artifact, "slug" | "name">>(
  capabilities: readonly T[],
): (asked: string) => readonly T[] {
  const bySlug = groupBy(capabilities, ({ slug }) => slug);
  const byName = groupBy(capabilities, ({ name }) => commandNameOf(name));
  return (asked) => {
    const wanted = commandNameOf(asked);
    return (wanted && (bySlug.get(wanted) ?? byName.get(wanted))) || [];
  };
}

export const findNamed = <T extends Pick<Artifact, "slug" | "name">>(
  capabilities: readonly T[],
  asked: string,
): readonly T[] => createNameSearch(capabilities)(asked);
