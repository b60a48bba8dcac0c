/** The local history as a server of the Model Context Protocol over standard input and output. */

import { asRecord, clampNumber, cutText } from "#common/normalise.ts";
import { createHistory, type History } from "#node/history/history.ts";
import { createHistoryRecall, type HistoryRecall } from "#node/history/historyRecall.ts";
import { createLineReader, parseLine } from "#node/jsonLines.ts";
import { createSentenceModel } from "#node/recall/sentenceModel.ts";
import { withDatabase } from "./command.ts";
import { SERVER_NAME } from "./developerTools.ts";

const PROTOCOL_VERSIONS = ["2025-06-18", "2025-03-26", "2024-11-05"];
const PASSAGE_MAX = 2_000;
const CONVERSATION_MAX = 60_000;

type Args = Record<string, unknown>;
interface Tool {
  readonly description: string;
  readonly inputSchema: object;
  readonly run: (history: History, recall: HistoryRecall, args: Args) => string | Promise<string>;
}

const TOOLS: Readonly<Record<string, Tool>> = {
  search_history: {
    description: "Finds the user's earlier conversations with AI assistants that bear on a question.",
    inputSchema: {
      type: "object",
      properties: { query: { type: "string" }, limit: { type: "number", minimum: 1, maximum: 20 } },
      required: ["query"],
    },
    async run(_, recall, { query, limit = 5 }) {
      const found = await recall.search(cutText(query, 500), clampNumber(limit, 1, 20));
      const shown = found.map(({ id, title, tool, timestamp, passage }) =>
        [
          `id: ${id}`,
          `${title} (${tool}, ${new Date(timestamp).toISOString()})`,
          passage.slice(0, PASSAGE_MAX),
        ].join("\n"),
      );
      return shown.join("\n\n---\n\n") || "Nothing was found.";
    },
  },
  read_conversation: {
    description: "Reads one earlier conversation by the id that search_history gives.",
    inputSchema: { type: "object", properties: { id: { type: "string" } }, required: ["id"] },
    run(history, _, { id }) {
      const found = history.get(cutText(id, 256));
      if (!found) throw new Error("There is no conversation with that id.");
      const said = found.messages.map(({ role, content }) => `${role}:\n${content}`).join("\n\n");
      return `${found.summary.title}\n\n${said}`.slice(0, CONVERSATION_MAX);
    },
  },
};

async function answer(
  history: History,
  recall: HistoryRecall,
  method: unknown,
  params: Args,
): Promise<object> {
  switch (method) {
    case "initialize":
      return {
        protocolVersion:
          PROTOCOL_VERSIONS.find((known) => known === params.protocolVersion) ?? PROTOCOL_VERSIONS[0],
        capabilities: { tools: {} },
        serverInfo: { name: SERVER_NAME, version: "1.0.0" },
      };
    case "ping":
      return {};
    case "tools/list":
      return {
        tools: Object.entries(TOOLS).map(([name, { description, inputSchema }]) => ({
          name,
          description,
          inputSchema,
        })),
      };
    case "tools/call": {
      const name = String(params.name);
      const tool = Object.hasOwn(TOOLS, name) ? TOOLS[name] : undefined;
      if (!tool) throw Object.assign(new Error("Unknown tool."), { rpcCode: -32_602 });
      try {
        return {
          content: [{ type: "text", text: await tool.run(history, recall, asRecord(params.arguments)) }],
        };
      } catch (failure) {
        return { content: [{ type: "text", text: String(failure) }], isError: true };
      }
    }
    default:
      throw Object.assign(new Error("Unknown method."), { rpcCode: -32_601 });
  }
}

/** Until the client closes standard input. */
export const serveHistory = (
  input: AsyncIterable<Buffer> = process.stdin,
  write = (line: string) => void process.stdout.write(line),
) =>
  withDatabase(async (db) => {
    const history = createHistory(db);
    const recall = createHistoryRecall({
      db,
      history,
      model: createSentenceModel(),
      log: () => {},
      leavesIndexing: true,
    });
    const reader = createLineReader();
    const reply = (message: object) => write(`${JSON.stringify({ jsonrpc: "2.0", ...message })}\n`);
    for await (const piece of input)
      for (const line of reader.push(piece) ?? []) {
        const message = parseLine(line);
        if (message === "blank") continue;
        if (message === undefined) {
          reply({ id: null, error: { code: -32_700, message: "Not JSON." } });
          continue;
        }
        const { id, method, params } = message;
        // Without an id it is a notification, which nobody answers.
        if (id === undefined) continue;
        try {
          reply({ id, result: await answer(history, recall, method, asRecord(params)) });
        } catch (failure) {
          const { message: text, rpcCode = -32_603 } = failure as Error & { rpcCode?: number };
          reply({ id, error: { code: rpcCode, message: text } });
        }
      }
    recall.close();
  });
