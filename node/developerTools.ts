/**
 * The developer tools that can use the local history: where each keeps its settings and what is written there.
 * Most get the history as an MCP server; those with hooks also hand their conversations over.
 */
import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { applyEdits, modify, type ParseError, parse } from "jsonc-parser";
import { isRecord } from "#common/normalise.ts";
import { followLink, isMissing, writeOwnerFile } from "#node/ownerFiles.ts";

/** Under which the tools' settings list the history. */
const SERVER_NAME = "corvane";

interface Entry {
  readonly path: readonly (string | number)[];
  readonly value: unknown;
}

interface DeveloperTool {
  /** The id under which the application shows the tool. */
  readonly id: string;
  /** What the command line calls it, where that differs. */
  readonly name?: string;
  readonly hook?: boolean;
  readonly file: string;
  /** Exists when the tool is installed. */
  readonly trace: string;
  readonly entries: (dw: string) => readonly Entry[];
}

function places() {
  const { platform, env } = process;
  const home = homedir();
  const settings =
    platform === "win32"
      ? env.APPDATA || join(home, "AppData", "Roaming")
      : platform === "darwin"
        ? join(home, "Library", "Application Support")
        : env.XDG_CONFIG_HOME || join(home, ".config");
  return { home, settings };
}

const server = (dw: string) => ({ command: dw, args: ["mcp", "serve"] });
const underMcpServers = (dw: string): Entry[] => [{ path: ["mcpServers", SERVER_NAME], value: server(dw) }];
const hooked = (dw: string, tool: string, events: readonly string[]): Entry[] =>
  events.map((event) => ({
    path: ["hooks", event],
    value: { hooks: [{ type: "command", command: `"${dw}" capture ${tool}` }] },
  }));

export function developerTools(): readonly DeveloperTool[] {
  const { home, settings } = places();
  const code = join(settings, "Code", "User");
  const extension = (id: string) => join(code, "globalStorage", id);
  return [
    {
      id: "claude-desktop",
      file: join(settings, "Claude", "claude_desktop_config.json"),
      trace: join(settings, "Claude"),
      entries: underMcpServers,
    },
    {
      id: "claude-code",
      hook: true,
      file: join(home, ".claude", "settings.json"),
      trace: join(home, ".claude"),
      entries: (dw) => hooked(dw, "claude-code", ["UserPromptSubmit", "Stop"]),
    },
    {
      id: "cursor-mcp",
      name: "cursor",
      file: join(home, ".cursor", "mcp.json"),
      trace: join(home, ".cursor"),
      entries: underMcpServers,
    },
    {
      id: "vscode",
      file: join(code, "mcp.json"),
      trace: code,
      entries: (dw) => [{ path: ["servers", SERVER_NAME], value: { type: "stdio", ...server(dw) } }],
    },
    {
      id: "gemini",
      hook: true,
      file: join(home, ".gemini", "settings.json"),
      trace: join(home, ".gemini"),
      entries: (dw) => hooked(dw, "gemini", ["AfterAgent"]),
    },
    {
      id: "zed",
      file: join(settings, "zed", "settings.json"),
      trace: join(settings, "zed"),
      entries: (dw) => [
        { path: ["context_servers", SERVER_NAME], value: { source: "custom", ...server(dw) } },
      ],
    },
    {
      id: "cline",
      file: join(extension("saoudrizwan.claude-dev"), "settings", "cline_mcp_settings.json"),
      trace: extension("saoudrizwan.claude-dev"),
      entries: underMcpServers,
    },
    {
      id: "roo",
      file: join(extension("rooveterinaryinc.roo-cline"), "settings", "mcp_settings.json"),
      trace: extension("rooveterinaryinc.roo-cline"),
      entries: underMcpServers,
    },
    {
      id: "jetbrains",
      hook: true,
      file: join(home, ".junie", "mcp", "mcp.json"),
      trace: join(settings, "JetBrains"),
      entries: underMcpServers,
    },
  ];
}

/** The settings as they stand. They may hold comments and trailing commas, as these tools allow. */
function read({ file }: DeveloperTool): { text: string; value: unknown; problem?: string } {
  let text = "";
  try {
    text = readFileSync(file, "utf8");
  } catch (failure) {
    // Whoever has once started a tool as administrator has settings that belong to that one.
    if (!isMissing(failure)) return { text, value: {}, problem: "can't be read by your user" };
  }
  const errors: ParseError[] = [];
  const value: unknown = text.trim() === "" ? {} : parse(text, errors, { allowTrailingComma: true });
  const isDamaged = errors.length > 0 || !isRecord(value);
  return { text, value, ...(isDamaged && { problem: "is not valid JSON" }) };
}

const valueAt = (value: unknown, path: Entry["path"]): unknown =>
  path.reduce<unknown>((held, key) => (isRecord(held) ? held[key] : undefined), value);

/** A hook stands in a list beside those of others; a server has its name to itself. */
const isOurs = (entry: unknown, dw: string): boolean =>
  JSON.stringify(entry)?.includes(JSON.stringify(dw).slice(1, -1)) ?? false;

/** The screens show 80 signs of it, and the file's own name says the most. */
function describeFile(tool: DeveloperTool): string {
  const file = tool.file.replace(homedir(), "~");
  return file.length > 80 ? `…${file.slice(-79)}` : file;
}

export const statusOf = (tool: DeveloperTool, dw: string) => {
  const { value, problem } = read(tool);
  return {
    id: tool.id,
    method: tool.entries(dw).some(({ path }) => path[0] === "hooks") ? "Capture hook" : "MCP server",
    hint: describeFile(tool),
    detected: existsSync(tool.trace),
    configured: !problem && tool.entries(dw).every(({ path }) => isOurs(valueAt(value, path), dw)),
  };
};

/** Whether a hook is this tool's own, from wherever it was started then: two of them would keep each prompt twice. */
function isCaptureHook(entry: unknown): boolean {
  const hooks = isRecord(entry) && Array.isArray(entry.hooks) ? entry.hooks : [];
  return (
    hooks.length > 0 &&
    hooks.every((hook) => isRecord(hook) && /[\\/]dw" capture [\w-]+$/.test(String(hook.command)))
  );
}

/** The tools that hand their conversations over: those in which every capture hook is set, by whichever copy of `dw`. */
export const listHookedTools = (): string[] =>
  developerTools()
    .filter((tool) => {
      const hooks = tool.entries("").filter(({ path }) => path[0] === "hooks");
      const { value } = hooks.length > 0 ? read(tool) : {};
      return (
        hooks.length > 0 &&
        hooks.every(({ path }) => {
          const present = valueAt(value, path);
          return Array.isArray(present) && present.some(isCaptureHook);
        })
      );
    })
    .map(({ id }) => id);

/** Adds what is missing and leaves everything else in the file as it stands, its comments too. */
export async function configure(tool: DeveloperTool, dw: string): Promise<void> {
  const { text, value, problem } = read(tool);
  if (problem) throw new Error(`${tool.file} ${problem}, so nothing was changed in it.`);
  let edited = text.trim() === "" ? "{}\n" : text;
  for (const entry of tool.entries(dw)) {
    const present = valueAt(value, entry.path);
    const others = Array.isArray(present) ? present.filter((hook) => !isCaptureHook(hook)) : [];
    const isList = entry.path[0] === "hooks";
    const hasOneHook = !Array.isArray(present) || present.length === others.length + 1;
    if (isOurs(present, dw) && hasOneHook) continue;
    const wanted = isList ? [...others, entry.value] : entry.value;
    const formattingOptions = { insertSpaces: true, tabSize: 2 };
    edited = applyEdits(edited, modify(edited, [...entry.path], wanted, { formattingOptions }));
  }
  // Settings are often links into a folder of their own.
  await writeOwnerFile(await followLink(tool.file), edited);
}
