/**
 * What the account knows and an answer in the window should heed: the user's instructions for every chat, and memories.
 * The service chooses them, as for the web app's chat.
 */
import { listLastCommand } from "#common/chat/lastCommand.ts";
import { asRecord, capList, cutText } from "#common/normalise.ts";
import { localTimeZone } from "#node/routines/document.ts";
import type { Message } from "#node/vendors/messages.ts";
import type { AccountService } from "./accountService.ts";
import type { Project } from "./ownProjects.ts";
import type { Session } from "./session.ts";
import { waitAtMost } from "./waitAtMost.ts";

export interface AccountMemory {
  readonly id: string;
  readonly title: string;
  readonly text: string;
}

export interface Remembered {
  readonly instructions: string;
  readonly memories: readonly AccountMemory[];
  /** The active persona by its name, unless it is the built-in one. It stands in the instructions. */
  readonly persona?: string | undefined;
}

export const NOTHING_REMEMBERED: Remembered = { instructions: "", memories: [] };

const MAX_INSTRUCTIONS = 50_000;
/** With all that can be pinned. */
const MAX_MEMORIES = 100;
/** All that a team has noted comes as one. */
const MAX_LENGTH = 110_000;
/** After this long a question goes without the memories, and with the instructions of the one before. */
const PATIENCE_MS = 3_000;
/** More than anybody goes on with at a time. */
const MOST_CHATS = 100;

export type AccountMemories = ReturnType<typeof createAccountMemories>;

export function createAccountMemories(
  accountService: Pick<AccountService, "ask">,
  session: Pick<Session, "onChange">,
) {
  let latest: Pick<Remembered, "instructions" | "persona"> = { instructions: "" };
  /**
   * The memories that each chat's latest answer was given. They hold for the next one too: "Make it crunchier" names no food,
   * and an allergy counts all the same.
   */
  const given = new Map<string, string[]>();
  session.onChange(() => {
    latest = { instructions: "" };
    given.clear();
  });

  return {
    /** Never fails. The question goes to the account, so ask only for one that the account gets anyway. */
    async recall(
      question: string,
      project: Project | undefined,
      earlier: readonly Message[],
      chatId: string,
      staysHere: boolean,
    ): Promise<Remembered> {
      let found: Remembered = { ...NOTHING_REMEMBERED, ...latest };
      const project_id = project?.synced ? project.id : null;
      const context = listLastCommand(earlier);
      const used_memory_ids = given.get(chatId);
      const time_zone = localTimeZone();
      const conversation_id = chatId || undefined;
      const body = {
        ...{ question, context, project_id, time_zone, used_memory_ids, conversation_id },
        stays_here: staysHere,
      };
      const asked = accountService.ask("POST /v1/tesk/memory/recall", { body });
      await waitAtMost(
        PATIENCE_MS,
        asked.then(({ instructions, standing, memories, persona: active }) => {
          const persona = cutText(active, 160) || undefined;
          latest = { instructions: cutText(standing, MAX_INSTRUCTIONS), persona };
          found = {
            instructions: cutText(instructions, MAX_INSTRUCTIONS),
            persona,
            memories: capList(memories, MAX_MEMORIES, (entry) => {
              const { id, title, text } = asRecord(entry);
              return { id: cutText(id, 256), title: cutText(title, 240), text: cutText(text, MAX_LENGTH) };
            }),
          };
          if (!chatId) return;
          given.delete(chatId);
          given.set(
            chatId,
            found.memories.flatMap(({ id }) => id || []),
          );
          const [oldest] = given.keys();
          if (given.size > MOST_CHATS && oldest !== undefined) given.delete(oldest);
        }),
      );
      return found;
    },
  };
}
