/**
 * The local history as a server of the Model Context Protocol over standard input and output. The program that asks
 * hands what it gets to a vendor, so the privacy settings hold as for the window's own questions.
 */
import { once } from "node:events";
import { setImmediate as nextTurn } from "node:timers/promises";
import { StdioServerTransport } from "@modelcontextprotocol/sdk/server/stdio.js";
import { z } from "zod";
import { cutBeforeSecret } from "#common/redaction/cutBeforeSecret.ts";
import { createDocuments } from "#daemon/services/documents.ts";
import { createPrivacy, type Privacy } from "#daemon/services/privacy.ts";
import { createStoredTests } from "#daemon/services/retiredFacts.ts";
import { refuseCommand } from "#node/commands.ts";
import type { Database } from "#node/database.ts";
import { createHistory, type History } from "#node/history/history.ts";
import { createHistoryRecall, type HistoryRecall } from "#node/history/historyRecall.ts";
import { wrapInTag } from "#node/models/wrapInTag.ts";
import { LOCAL_ONLY } from "#node/privacySettings.ts";
import { describeDays } from "#node/recall/passages.ts";
import { createSentenceModel, type SentenceModel } from "#node/recall/sentenceModel.ts";
import { createToolServer, SAVED_MATERIAL, type ServedTool } from "#node/toolServer.ts";
import { withDatabase } from "./command.ts";

const PASSAGE_MAX = 2_000;
const CONVERSATION_MAX = 60_000;

const TOOLS = {
  search_history: {
    title: "Search the user's history",
    description: "Finds the user's earlier conversations with AI assistants that bear on a question.",
    input: z.object({ query: z.string().max(500), limit: z.int().min(1).max(20).default(5) }),
    isReadOnly: true,
  },
  read_conversation: {
    title: "Read an earlier conversation",
    description: "Reads one earlier conversation by the id that search_history gives.",
    input: z.object({ id: z.string().max(256) }),
    isReadOnly: true,
  },
} satisfies Record<string, ServedTool>;

type Hide = (text: string) => string;

const showConversation = (text: string) => wrapInTag("saved_text", text);

async function search(recall: HistoryRecall, input: unknown, hide: Hide): Promise<string> {
  const { query, limit } = TOOLS.search_history.input.parse(input);
  const found = await recall.search(query, limit, { staysHere: false });
  const shown = found.map(({ id, title, tool, timestamp, begunAt, passage }) =>
    // An id looks as random as a key, and opens the conversation.
    [
      `id: ${id}`,
      showConversation(
        hide(
          `${title} (${tool}, ${describeDays(timestamp, begunAt)})\n${cutBeforeSecret(passage, PASSAGE_MAX)}`,
        ),
      ),
    ].join("\n"),
  );
  return shown.length > 0 ? [SAVED_MATERIAL, ...shown].join("\n\n---\n\n") : "Nothing was found.";
}

function read(history: History, recall: HistoryRecall, input: unknown, hide: Hide): string {
  const { id } = TOOLS.read_conversation.input.parse(input);
  const found = history.getRecallable(id);
  // What a model on this computer has answered goes to no vendor.
  if (!found || history.findLocalModel(id))
    throw refuseCommand("NOT_FOUND", "There is no conversation with that id.");
  const { title, text } = recall.readInForce(found, CONVERSATION_MAX);
  return `${SAVED_MATERIAL}\n\n${showConversation(hide(`${title}\n\n${text}`))}`;
}

/** Answers a program's calls. It reads beside the daemon, and sees what that one changes. */
export function openHistory(
  db: Database,
  model: Pick<SentenceModel, "embed" | "close"> = createSentenceModel(),
) {
  const history = createHistory(db);
  const documents = createDocuments(db);
  let tests = createStoredTests(documents);
  const recall = createHistoryRecall({
    db,
    history,
    model,
    log: () => {},
    leavesIndexing: true,
    isRetired: (turn) => tests.isRetired(turn),
    isSensitive: (id) => tests.isSensitive(id),
    isNever: (text) => tests.isNever(text),
  });
  const stopFollowing = history.followOthers(recall.followHistory);
  let screen: { mode: string; hide: Hide } | undefined;
  /** One for all calls, as long as the mode holds: two addresses must not get the same placeholder in two of them. */
  function openScreen(privacy: Privacy): Hide {
    const mode = `${privacy.settings().redactionMode} ${privacy.hidesOnlySecrets()}`;
    if (screen?.mode !== mode) screen = { mode, hide: privacy.pseudonyms().hide };
    return screen.hide;
  }
  return {
    async answer(name: string, input: unknown): Promise<string> {
      // Looked at anew for every call: the window may have changed them meanwhile.
      const privacy = createPrivacy({ documents, now: Date.now });
      if (privacy.isLocalOnly())
        throw refuseCommand(LOCAL_ONLY, "Corvane hands nothing out: its user has switched “Local only” on.");
      tests = createStoredTests(documents);
      const hide = openScreen(privacy);
      return name === "read_conversation" ? read(history, recall, input, hide) : search(recall, input, hide);
    },
    close(): void {
      stopFollowing();
      recall.close();
    },
  };
}

/** Until the client closes standard input. */
export const serveHistory = () =>
  withDatabase(async (db) => {
    const { answer, close } = openHistory(db);
    const running = new Set<Promise<string>>();
    const server = createToolServer(TOOLS, console.error, (name, input) => {
      const call = answer(name, input);
      running.add(call);
      return call.finally(() => running.delete(call));
    });
    const ended = once(process.stdin, "end");
    await server.connect(new StdioServerTransport());
    await ended;
    // A client may send its last questions and close at once. Each call has begun by the next turn.
    await nextTurn();
    await Promise.allSettled(running);
    await nextTurn();
    await server.close();
    close();
  });
