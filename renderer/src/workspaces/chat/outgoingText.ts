/** The draft with placeholders where it names an address, a key or a number: a picture of what would be hidden. */
const REPLACEMENTS: readonly [holder: string, needle: string | null, pattern: RegExp][] = [
  // Only tried where a name begins: tried at every letter, a long text without addresses would take seconds.
  ["[EMAIL_001]", "@", /(?<![\w.%+-])([.%+-]*)\w[\w.%+-]*@[A-Za-z\d.-]+\.[A-Za-z]{2,}\b/g],
  ["[API_KEY_001]", null, /\b()(?:sk-[\w-]{16,}|ghp_[A-Za-z\d]{20,}|AIza[\w-]{20,})\b/g],
  ["[PHONE_001]", null, /()(?:\+?\d{1,3}[-.\s]?)?\(?\d{3}\)?[-.\s]\d{3}\s*[-.\s]\d{4}\b/g],
];

export const outgoingText = (draft: string): string =>
  REPLACEMENTS.reduce(
    (text, [holder, needle, pattern]) =>
      needle && !text.includes(needle) ? text : text.replace(pattern, `$1${holder}`),
    draft,
  );
