/** `dw install-hook` and `dw mcp`: let developer tools use the local history and hand their chats over. */
import { realpathSync } from "node:fs";
import type { Command } from "../command.ts";
import { configure, developerTools, statusOf } from "../developerTools.ts";
import { serveHistory } from "../mcpServer.ts";

/** What the developer tools are to start: this very file. */
const ownPath = () => realpathSync(process.argv[1] ?? "");

async function install(name: string | undefined, hook: boolean): Promise<string> {
  const offered = developerTools().filter((tool) => (tool.hook ?? false) === hook);
  const tool = offered.find((known) => (known.name ?? known.id) === name);
  if (!tool) throw new Error(`Choose one of: ${offered.map((known) => known.name ?? known.id).join(", ")}.`);
  await configure(tool, ownPath());
  return `${tool.file} is set up. Restart the tool to use it.`;
}

export const installHookCommand: Command = {
  usage: "install-hook claude-code|gemini|jetbrains, or install-hook --list [--json]",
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
  async run({ words: [action, name], print }) {
    if (action === "serve") return serveHistory();
    if (action !== "install") throw new Error("Choose mcp install or mcp serve.");
    print(await install(name, false));
  },
};
