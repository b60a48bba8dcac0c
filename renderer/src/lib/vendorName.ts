/** How a model vendor is called on the screen, and where it answers. */
export const VENDOR_NAMES: Record<string, string> = {
  openai: "OpenAI",
  xai: "xAI",
  deepseek: "DeepSeek",
  openrouter: "OpenRouter",
};

export const vendorDisplayName = (vendor: string): string =>
  VENDOR_NAMES[vendor] ??
  vendor
    .split(/[-_]/)
    .map((part) => part.charAt(0).toUpperCase() + part.slice(1))
    .join(" ");

export { answersInEurope } from "../../../common/residency.ts";
