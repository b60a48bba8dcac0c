/** How a model vendor is called on the screen, and where it answers. */
import { capitalize } from "#common/text.ts";
export const VENDOR_NAMES: Record<string, string> = {
  openai: "OpenAI",
  xai: "xAI",
  deepseek: "DeepSeek",
  openrouter: "OpenRouter",
};

export const vendorDisplayName = (vendor: string): string =>
  VENDOR_NAMES[vendor] ?? vendor.split(/[-_]/).map(capitalize).join(" ");

export { answersInEurope } from "#common/residency.ts";
