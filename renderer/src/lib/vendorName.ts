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

const IN_EUROPE = ["mistral", "ollama", "local"];

export const answersInEurope = (vendor: string): boolean => IN_EUROPE.includes(vendor.toLowerCase());
