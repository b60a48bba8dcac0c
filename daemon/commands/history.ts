/** The local history of conversations. */
import { isAccountCopy } from "#common/desktopChats.ts";
import { clampNumber } from "#common/normalise.ts";
import { cutBeforeSecret } from "#common/redaction/cutBeforeSecret.ts";
import { type Args, refuseCommand, requiredText, takeWithinBytes } from "#node/commands.ts";
import type { CreateCommandGroup } from "../commandGroup.ts";

const MAX_ROWS = 100;
const MAX_MESSAGES = 500;
const MAX_CONTENT = 100_000;
const RECALLED = 3;
const EXCERPT_MAX = 1_000;

const filterOf = (args: Args) => ({
  limit: args.limit === undefined ? MAX_ROWS : Math.floor(clampNumber(args.limit, 1, MAX_ROWS)),
  tool: args.tool === undefined ? undefined : requiredText(args, "tool", 64),
});

export const history: CreateCommandGroup = ({ history, accountHistory }) => {
  history.wipeRemoved();
  return {
    commands: {
      LIST_CONVERSATIONS(args) {
        const { conversations, total } = history.list(filterOf(args));
        return { conversations, stats: { total } };
      },
      SEARCH_CONVERSATIONS(args) {
        const query = requiredText(args, "query", 500);
        const { conversations, total } = history.search({ ...filterOf(args), query });
        return { conversations, stats: { total } };
      },
      GET_CONVERSATION(args) {
        const found = history.get(requiredText(args, "id", 256));
        if (!found)
          throw refuseCommand("CONVERSATION_UNKNOWN", "That conversation is no longer in the history.");
        const whole = found.messages.slice(0, MAX_MESSAGES);
        const messages = takeWithinBytes(
          whole.map((message) => ({ ...message, content: message.content.slice(0, MAX_CONTENT) })),
        );
        const truncated =
          messages.length < found.messages.length ||
          messages.some(({ content }, at) => content.length < (whole[at]?.content.length ?? 0));
        return { conversation: { ...found.summary, messages, truncated } };
      },
      /** For Private mode, whose own index holds the vault's chats alone. The service is not asked. */
      RECALL_ACCOUNT_CHATS: (args) => ({
        excerpts: history
          .related(requiredText(args, "question", MAX_CONTENT), MAX_ROWS)
          .filter(({ id }) => isAccountCopy(id))
          .slice(0, RECALLED)
          .map(({ id, title, passage }) => ({ id, title, text: cutBeforeSecret(passage, EXCERPT_MAX) })),
      }),
      RETRACT_CONVERSATION(args) {
        const id = requiredText(args, "id", 256);
        const retracted = history.remove({ id }) > 0;
        if (retracted) accountHistory.removeFromAccount(id);
        return { retracted };
      },
      RETRACT_ALL_CONVERSATIONS(args) {
        const retracted = history.remove({ tool: filterOf(args).tool });
        accountHistory.dropRemovedTurns();
        return { retracted };
      },
      async UPLOAD_CONVERSATIONS() {
        await accountHistory.uploadNow();
        return {};
      },
      RESCAN_CONVERSATIONS: async () => ({ indexed: await history.indexNew() }),
    },
    subscriptions: {
      /** Also tells once at the start: a restarted daemon pulls before anybody follows it again. */
      HISTORY_CHANGES(_, subscriber) {
        const tell = () => subscriber.send({ event: "HISTORY_CHANGED" });
        subscriber.onClose(accountHistory.onChange(tell));
        tell();
        return undefined;
      },
    },
  };
};
