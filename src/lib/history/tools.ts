/** Where a conversation came from. Captured and connector conversations were not run here, so they have no trace. */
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

export const isCapturedTool = (tool: string): boolean => CAPTURED_TOOLS.includes(tool);
export const isConnectorTool = (tool: string): boolean => tool.startsWith("mcp");
