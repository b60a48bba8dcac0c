/**
 * An address, and undefined for what is none. `URL.canParse` would say that too, but phones and tablets that get no new
 * browser don't know it.
 */
export function parseUrl(text: string, base?: string): URL | undefined {
  try {
    return new URL(text, base);
  } catch {
    return undefined;
  }
}
