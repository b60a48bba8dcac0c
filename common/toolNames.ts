/** What every screen calls the assistant or client that a conversation came from. */
import { RECORDING_TOOL } from "./desktopChats.ts";

const OWN_CHATS = new Map([
  ["dw-web", "Corvane Chat"],
  [RECORDING_TOOL, "Corvane Desktop"],
]);

const OTHERS = new Map([
  ["corvane", "Corvane"],
  ["chatgpt", "ChatGPT"],
  ["claude", "Claude"],
  ["claude-code", "Claude Code"],
  ["gemini", "Gemini"],
  ["deepseek", "DeepSeek"],
  ["cursor", "Cursor"],
  ["openrouter", "OpenRouter"],
  ["copilot", "Copilot"],
  ["aider", "Aider"],
  ["perplexity", "Perplexity"],
  ["grok", "Grok"],
  ["open-webui", "Open WebUI"],
  ["librechat", "LibreChat"],
]);

/** A tool that is not known here keeps the name that it gave itself. */
export const toolLabel = (tool: string): string => OWN_CHATS.get(tool) ?? OTHERS.get(tool) ?? tool;
export const isOwnChat = (tool: string): boolean => OWN_CHATS.has(tool);
