const SAFE_SCHEMES = new Set(["http:", "https:", "mailto:"]);

/** Whether an address from a model, a user or the service may become a link: absolute, and web or mail. */
export function isSafeUrl(value: unknown): value is string {
  if (typeof value !== "string") return false;
  try {
    return SAFE_SCHEMES.has(new URL(value.trim()).protocol);
  } catch {
    return false;
  }
}
