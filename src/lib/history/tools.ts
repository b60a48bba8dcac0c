/** Where a conversation came from. Captured and connector conversations were not run here, so they have no trace. */
import { RECORDING_TOOL } from "#common/desktopChats.ts";

export const CAPTURED_TOOLS: readonly string[] = [
  "chatgpt",
  "claude",
  "claude-code",
  "gemini",
  "deepseek",
  "cursor",
  "openrouter",
  "copilot",
  "aider",
  "perplexity",
  "grok",
];

const OWN_CHATS = new Map([
  ["dw-web", "Corvane Chat"],
  [RECORDING_TOOL, "Corvane Desktop"],
]);

export const toolLabel = (tool: string): string => OWN_CHATS.get(tool) ?? tool;
export const isOwnChat = (tool: string): boolean => OWN_CHATS.has(tool);
export const isCapturedTool = (tool: string): boolean => CAPTURED_TOOLS.includes(tool);
export const isConnectorTool = (tool: string): boolean => tool.startsWith("mcp");
