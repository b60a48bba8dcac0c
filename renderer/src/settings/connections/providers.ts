/** The model vendors as the user knows them. */
import type { Connection } from "../../lib/bridge/index.ts";

const PROVIDER_LABELS: Record<string, readonly [name: string, description: string]> = {
  anthropic: ["Anthropic", "Claude models"],
  openai: ["OpenAI", "GPT and reasoning models"],
  google: ["Google", "Gemini models"],
  deepseek: ["DeepSeek", "Reasoning and code models"],
  openrouter: ["OpenRouter", "Multi-provider routing"],
  mistral: ["Mistral", "Mistral and Codestral"],
  xai: ["xAI", "Grok models"],
  groq: ["Groq", "Low-latency inference"],
  perplexity: ["Perplexity", "Search-grounded models"],
  together: ["Together AI", "Open model hosting"],
  fireworks: ["Fireworks AI", "Fast open models"],
  cerebras: ["Cerebras", "High-speed inference"],
  cohere: ["Cohere", "Command models"],
  azure: ["Azure OpenAI", "Enterprise Azure deployments"],
};

export function providerLabel(vendor: string): { name: string; description: string } {
  const [name, description] = PROVIDER_LABELS[vendor] ?? [vendor, "AI provider"];
  return { name, description };
}

export function matchesProvider({ vendor }: Pick<Connection, "vendor">, search: string): boolean {
  const { name, description } = providerLabel(vendor);
  return `${vendor} ${name} ${description}`.toLowerCase().includes(search.toLowerCase());
}
