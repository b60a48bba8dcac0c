/** The local history of conversations. */
import { CONVERSATION_DELETED, isAccountCopy } from "#common/desktopChats.ts";
import { asRecord, clampNumber, cutText } from "#common/normalise.ts";
import { describeHistoryLock } from "#common/people/teams.ts";
import { type Args, refuseCommand, requiredText, takeWithinBytes } from "#node/commands.ts";
import type { HistoryFilter } from "#node/history/historyReader.ts";
import { describeDays } from "#node/recall/passages.ts";
import { type CreateCommandGroup, defineCommands } from "../commandGroup.ts";

const MAX_ROWS = 100;
const MAX_MESSAGES = 500;
const MAX_CONTENT = 1_000_000;

function filterOf(args: Args): HistoryFilter {
  const after = asRecord(args.after);
  return {
    limit: args.limit === undefined ? MAX_ROWS : Math.floor(clampNumber(args.limit, 1, MAX_ROWS)),
    tool: args.tool === undefined ? undefined : requiredText(args, "tool", 64),
    source: cutText(args.source, 32) || undefined,
    from: args.from === undefined ? undefined : clampNumber(args.from),
    withOthers: args.withOthers === true,
    after: after.id ? { id: cutText(after.id, 256), timestamp: clampNumber(after.timestamp) } : undefined,
  };
}

/** After this long, a removal goes on as if the account were out of reach. */
const LOCK_TIMEOUT_MS = 3_000;

export const history = (({ history, recall, projects, accountHistory, accountService, retiredFacts }) => {
  async function requireDeletable(id: string): Promise<void> {
    if (!isAccountCopy(id)) return;
    const signal = AbortSignal.timeout(LOCK_TIMEOUT_MS);
    const reply = await accountService.ask("GET /v1/teams/binding-locks", { signal }).catch(() => undefined);
    if (asRecord(reply?.locked_fields).save_history)
      throw refuseCommand("HISTORY_LOCKED", describeHistoryLock(cutText(reply?.saving_team, 600)));
  }

  const statsOf = ({ withOthers }: HistoryFilter, total: number) => {
    const others = withOthers ? 0 : history.countOthers();
    return { total, ...(others > 0 && { others }) };
  };

  history.wipeRemoved();
  // What fails is tried again by the next daemon.
  history.renewIndex().catch(() => {});
  // An import that was cut off has left this to others.
  history.indexNew().catch(() => {});
  // Developer tools search beside the daemon, and enter next to nothing themselves.
  history.followOthers(recall.followHistory);
  accountHistory.onChange(recall.followHistory);
  return {
    commands: defineCommands({
      LIST_CONVERSATIONS(args) {
        const filter = filterOf(args);
        const { conversations, total } = history.list(filter);
        return { conversations, stats: statsOf(filter, total), tools: history.listTools(filter) };
      },
      SEARCH_CONVERSATIONS(args) {
        const query = requiredText(args, "query", 500);
        const filter = filterOf(args);
        const { conversations, total } = history.search({ ...filter, query });
        return { conversations, stats: statsOf(filter, total) };
      },
      async GET_CONVERSATION(args) {
        const id = requiredText(args, "id", 256);
        if (args.fresh === true && isAccountCopy(id)) await accountHistory.refresh();
        const found = history.get(id);
        if (!found)
          throw refuseCommand(
            accountHistory.isDeleted(id) ? CONVERSATION_DELETED : "CONVERSATION_UNKNOWN",
            "That conversation is no longer in the history.",
          );
        const isFromEnd = args.newest === true;
        const inOrder = <T>(list: readonly T[]): readonly T[] => (isFromEnd ? list.toReversed() : list);
        const wanted = inOrder(found.messages).slice(0, MAX_MESSAGES);
        const taken = takeWithinBytes(
          wanted.map(({ searchable, ...message }) => ({
            ...message,
            ...(searchable === false && { isPrivate: true }),
            content: message.content.slice(0, MAX_CONTENT),
          })),
        );
        const truncated =
          taken.length < found.messages.length ||
          taken.some(({ content }, at) => content.length < (wanted[at]?.content.length ?? 0));
        const localModel = history.findLocalModel(id);
        return { conversation: { ...found.summary, messages: inOrder(taken), truncated, localModel } };
      },
      /**
       * For Private mode, whose own index holds the vault's chats alone: the imported ones and those of the account. What
       * was captured in other tools, the window's own chats among it, stays out. The service is not asked.
       */
      async RECALL_CHATS(args) {
        const chosen = await recall.choose({
          question: requiredText(args, "question", MAX_CONTENT),
          projectId: projects.active()?.id,
          staysHere: args.stays_here === true,
          goesOnAboutFood: args.goes_on_about_food === true,
          except: history.listIds("", "capture").filter((id) => !isAccountCopy(id)),
        });
        return {
          excerpts: chosen.map(({ id, title, passage, timestamp, begunAt }) => ({
            ...{ id, title, text: passage },
            saidOn: describeDays(timestamp, begunAt),
          })),
        };
      },
      /** For the chats of the vault, which stay in the window's process. It asks on until it has them all. */
      LIST_RETIRED_FACTS(args) {
        const { facts, mark } = retiredFacts.list();
        const rest = args.known === mark ? [] : facts.slice(clampNumber(args.from));
        return { facts: takeWithinBytes(rest), total: facts.length, mark };
      },
      async RETRACT_CONVERSATION(args) {
        const id = requiredText(args, "id", 256);
        await requireDeletable(id);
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
      async RESCAN_CONVERSATIONS() {
        const indexed = await history.indexNew();
        recall.followHistory();
        return { indexed };
      },
    }),
    subscriptions: {
      /** Also tells once at the start: a restarted daemon pulls before anybody follows it again. */
      HISTORY_CHANGES(_, subscriber) {
        const tell = () => subscriber.send({ event: "HISTORY_CHANGED" });
        subscriber.onClose(accountHistory.onChange(tell));
        subscriber.onClose(history.followOthers(tell));
        tell();
        return undefined;
      },
    },
  };
}) satisfies CreateCommandGroup;
