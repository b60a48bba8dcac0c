/** Everything an agent on this computer can do, under one roof: actions, granted folders and the browser. */

import type { Action, Asker } from "#node/agents/actions.ts";
import type { Tool } from "#node/agents/loop.ts";
import { type Actions, needsConfirmation } from "./actions.ts";
import type { FileChange } from "./fileChange.ts";
import type { Privacy } from "./privacy.ts";
import type { KnownFiles, Repositories } from "./repositories.ts";
import type { SeenByRun, ToolHost } from "./toolHost.ts";

interface RunOfTool extends Asker {
  readonly runId: string;
  readonly agentId: string;
  readonly signal: AbortSignal;
  readonly seen: SeenByRun;
}

export interface AgentTool extends Tool {
  readonly sideEffects: readonly string[];
  /** What it would change in a file. Fails where `run` would in any case, before the user is asked. */
  check?(input: Record<string, unknown>, run: RunOfTool): Promise<FileChange | undefined>;
  run(input: Record<string, unknown>, run: RunOfTool): Promise<unknown>;
}

/** The browser asks the user itself before it opens a new site or does something of consequence. */
const BROWSER_TOOLS: Readonly<Record<string, readonly [description: string, input: string]>> = {
  browser__navigate: ["Open a web page.", '{"url": "https://…"}'],
  browser__read: [
    'Read the open page: its text and what can be clicked or filled in. "offset" leaves out so many characters, which you have read before.',
    '{"offset": 0}',
  ],
  browser__find: ["Look for an element by its label.", '{"target": "label"}'],
  // The browser drops a download, and a page's wish for a file, without a word. Either click would look done.
  browser__click: [
    "Click an element. No file can be downloaded or attached: where one is wanted, say so in your answer.",
    '{"target": "label"}',
  ],
  browser__type: [
    'Type into a field. One of the type "date" takes 2027-01-31, one of "time" 18:30, one of "number" 1250.50.',
    '{"target": "label", "text": "…"}',
  ],
  browser__select: ["Choose an option of a list.", '{"target": "label", "value": "the option\'s text"}'],
  browser__scroll: ["Scroll the page, downwards when positive.", '{"deltaY": 800}'],
  browser__wait: ["Wait for the page to change.", '{"ms": 1000}'],
  browser__switch_tab: ["Go to another tab.", '{"tabId": "…"}'],
};

const talksToOthers = ({ sideEffects }: Pick<AgentTool, "sideEffects">): boolean =>
  sideEffects.includes("network") || sideEffects.includes("external_api");

/** Called after each use of a tool, also a failed one: its error may hold what was read. */
export function noteSeen(seen: SeenByRun, tool: Pick<AgentTool, "sideEffects">): void {
  const { sideEffects } = tool;
  if (talksToOthers(tool)) seen.web = true;
  if (sideEffects.includes("file_read") || sideEffects.includes("database_read")) seen.personal = true;
}

export function createAgentTools(options: {
  actions: Actions;
  repositories: Repositories;
  toolHost: ToolHost;
  privacy: Pick<Privacy, "isLocalOnly">;
}) {
  const { actions, repositories, toolHost, privacy } = options;

  /** Keyed by the run's signal, so that it goes with the run. */
  const knownByRun = new WeakMap<AbortSignal, KnownFiles>();
  function knownTo({ signal }: { signal: AbortSignal }): KnownFiles {
    const known = knownByRun.get(signal) ?? new Map();
    knownByRun.set(signal, known);
    return known;
  }

  const ofAction = (action: Action, seen?: SeenByRun): AgentTool => ({
    name: action.name,
    description: action.description,
    input: action.input,
    sideEffects: action.sideEffects,
    // What it sends to the web could carry what the run has read.
    needsApproval: needsConfirmation(action) || (seen?.personal === true && talksToOthers(action)),
    run: (input, { signal, ...asker }) => action.run(input, signal, asker),
  });

  function ofFolders(): AgentTool[] {
    const names = repositories.names();
    if (names.length === 0) return [];
    const input = `{"path": "${names[0]}/…", "offset": 0}`;
    return [
      {
        name: "list_files",
        description: `List a folder. A long list comes in pieces. You may work in: ${names.join(", ")}.`,
        input,
        sideEffects: ["file_read"],
        needsApproval: false,
        async run({ path, offset }) {
          const { entries, nextOffset } = await repositories.list(path, offset);
          return {
            entries,
            ...(nextOffset && { cut: `The list goes on. Read on with "offset": ${nextOffset}.` }),
          };
        },
      },
      {
        name: "read_file",
        description:
          "Read a text file. A long one comes in pieces. Each further piece of a table begins with the table's head once more, and “…”.",
        input,
        sideEffects: ["file_read"],
        needsApproval: false,
        async run({ path, offset }, run) {
          const { content, nextOffset } = await repositories.read(path, offset, knownTo(run));
          return {
            // A file's name can say that it holds passwords, which are hidden then.
            path,
            content,
            ...(nextOffset && { cut: `The file goes on. Read on with "offset": ${nextOffset}.` }),
          };
        },
      },
      {
        name: "write_file",
        // Asked to sort files, models would copy them and empty the old ones.
        description:
          "Write a text file as a whole, a new one or in the place of an old one. No file can be moved, renamed or deleted: where that is wanted, say so in your answer.",
        input: `{"path": "${names[0]}/…", "content": "the whole text"}`,
        sideEffects: ["file_write"],
        needsApproval: true,
        check: ({ path, content }, run) => repositories.checkWrite(path, content, knownTo(run)),
        async run({ path, content }, run) {
          await repositories.write(path, content, knownTo(run));
          return { ok: true };
        },
      },
    ];
  }

  const ofBrowser = (): AgentTool[] =>
    toolHost.tools().flatMap((name) => {
      const [description, input] = BROWSER_TOOLS[name] ?? [];
      if (!description || !input) return [];
      return [
        {
          name,
          description,
          input,
          sideEffects: ["network"],
          needsApproval: false,
          run: (args, { runId, agentId, signal, seen }) =>
            toolHost.call({ runId, agentId, tool: name, args, seen }, signal),
        },
      ];
    });

  /** Where nothing may leave the computer, there is nothing that talks to others either. */
  return (mayLeave: boolean, seen?: SeenByRun): AgentTool[] =>
    [...actions.all.map((action) => ofAction(action, seen)), ...ofFolders(), ...ofBrowser()].filter(
      (tool) => (mayLeave && !privacy.isLocalOnly()) || !talksToOthers(tool),
    );
}

export type AgentTools = ReturnType<typeof createAgentTools>;
