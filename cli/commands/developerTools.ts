/** `dw hooks`, `dw install-hook` and `dw mcp`: let developer tools use the local history and hand their chats over. */
import { realpathSync } from "node:fs";
import { configure, developerTools, statusOf } from "#node/developerTools.ts";
import { messageOf } from "#node/errors.ts";
import type { Command } from "../command.ts";

/** What the developer tools are to start: this very file. */
const ownPath = () => realpathSync(process.argv[1] ?? "");

/** Each start of the application pauses capture, and a hook may print nothing about it. */
const noteCapture = (tools: ReturnType<typeof developerTools>): string =>
  tools.some((tool) => statusOf(tool, ownPath()).method === "Capture hook")
    ? " New chats are kept only while capture is active: “Capture paused”, at the bottom of Corvane's window, resumes it."
    : "";

async function install(name: string | undefined, hook: boolean): Promise<string> {
  const offered = developerTools().filter((tool) => (tool.hook ?? false) === hook);
  const tool = offered.find((known) => (known.name ?? known.id) === name);
  if (!tool) throw new Error(`Choose one of: ${offered.map((known) => known.name ?? known.id).join(", ")}.`);
  await configure(tool, ownPath());
  return `${tool.file} is set up. Restart the tool to use it.${noteCapture([tool])}`;
}

/** One tool's broken settings must not keep the others from being set up. */
async function installAll(print: (text: string) => void): Promise<void> {
  const found = developerTools().filter((tool) => statusOf(tool, ownPath()).detected);
  if (found.length === 0) throw new Error("No AI tool was found on this computer.");
  const failures: string[] = [];
  for (const tool of found)
    await configure(tool, ownPath()).then(
      () => print(`${tool.id}: set up in ${tool.file}`),
      (failure) => void failures.push(`${tool.id}: ${messageOf(failure)}`),
    );
  if (failures.length > 0) throw new Error(failures.join("\n"));
  print(`Restart these tools to use your history in them.${noteCapture(found)}`);
}

export const hooksCommand: Command = {
  usage: "hooks install all",
  mostWords: 2,
  async run({ words: [action, which], print }) {
    if (action !== "install" || which !== "all")
      throw new Error("Choose hooks install all. For a single tool there are install-hook and mcp install.");
    await installAll(print);
  },
};

export const installHookCommand: Command = {
  usage: "install-hook claude-code|gemini|jetbrains, or install-hook --list [--json]",
  mostWords: 1,
  async run({ words: [name], options, print }) {
    if (!options.list) return print(await install(name, true));
    const integrations = developerTools().map((tool) => statusOf(tool, ownPath()));
    if (options.json) return print(JSON.stringify({ integrations }));
    for (const { id, detected, configured, hint } of integrations)
      print(`${id}: ${configured ? "set up" : detected ? "found, not set up" : "not found"} (${hint})`);
  },
};

export const mcpCommand: Command = {
  usage: "mcp install claude-desktop|cursor|vscode|zed|cline|roo --local, or mcp serve",
  mostWords: 2,
  async run({ words: [action, name], print }) {
    // Loaded only here: hooks start this program at every prompt.
    if (action === "serve") return (await import("../mcpServer.ts")).serveHistory();
    if (action !== "install") throw new Error("Choose mcp install or mcp serve.");
    print(await install(name, false));
  },
};
