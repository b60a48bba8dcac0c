/** What every screen calls the assistant or client that a conversation came from. */
import { RECORDING_TOOL } from "./desktopChats.ts";
import type { ExportSource } from "./imports/conversation.ts";

const OWN_CHATS = new Map([
  ["dw-web", "Corvane Chat"],
  [RECORDING_TOOL, "Corvane Desktop"],
]);
/** What agents on this computer have found. */
const AGENT = "agent";
/** A text that was pasted into the history. */
export const PASTED_TOOL = "paste";

/** Every assistant whose export can be read has its name here, beside those whose chats are only captured. */
const ASSISTANTS: Record<
  Exclude<ExportSource, "corvane" | "corvane-desktop"> | "cursor" | "openrouter" | "aider",
  string
> = {
  chatgpt: "ChatGPT",
  claude: "Claude",
  "claude-code": "Claude Code",
  gemini: "Gemini",
  deepseek: "DeepSeek",
  cursor: "Cursor",
  openrouter: "OpenRouter",
  copilot: "Copilot",
  aider: "Aider",
  perplexity: "Perplexity",
  grok: "Grok",
  "open-webui": "Open WebUI",
  librechat: "LibreChat",
  hermes: "Hermes",
  markdown: "Markdown",
};

const LABELS = new Map([
  ...OWN_CHATS,
  ["corvane", "Corvane"],
  [AGENT, "Agent"],
  [PASTED_TOOL, "Pasted text"],
  ...Object.entries(ASSISTANTS),
]);

/** A tool that is not known here keeps the name that it gave itself. */
export const toolLabel = (tool: string): string => LABELS.get(tool) ?? tool;
export const isOwnChat = (tool: string): boolean => OWN_CHATS.has(tool);
/** Captured and imported conversations were not run here, so they have no trace. */
export const isCapturedTool = (tool: string): boolean => Object.hasOwn(ASSISTANTS, tool);
/** Saved through the Model Context Protocol. */
export const isConnectorTool = (tool: string): boolean => tool.startsWith("mcp");
