/** Which files of a vendor's archive hold the conversations. */

const SINGLE = /(?:^|\/)conversations\.json$/i;
const NUMBERED = /(?:^|\/)conversations-(\d+)\.json$/i;
/** It lists shared links and holds no messages. */
const SHARED_LINKS = /(?:^|\/)shared_conversations\.json$/i;

const isJson = (name: string) => /\.json$/i.test(name);
const inGeminiFolder = (name: string) => /gemini/i.test(name.slice(0, name.lastIndexOf("/") + 1));

/** In order of preference. */
const KNOWN_ENTRIES: readonly ((name: string) => boolean)[] = [
  (name) => isJson(name) && /conversations/i.test(name) && !SHARED_LINKS.test(name),
  (name) => /(?:^|\/)prod-grok-backend\.json$/i.test(name),
  (name) => /(?:^|\/)data\/grok-chat-item\.js$/i.test(name),
  (name) => inGeminiFolder(name) && /\/MyActivity\.json$/i.test(name),
  (name) => inGeminiFolder(name) && isJson(name),
  (name) => /(?:^|\/)copilot-activity-history\.csv$/i.test(name),
];

/** The entries to read, in order: one, the numbered parts of a split export, or none when no name is known. */
export function findConversationEntries(names: readonly string[]): string[] {
  const single = names.find((name) => SINGLE.test(name));
  if (single) return [single];
  const numberOf = (name: string) => Number(NUMBERED.exec(name)?.[1]);
  const numbered = names.filter((name) => NUMBERED.test(name)).sort((a, b) => numberOf(a) - numberOf(b));
  if (numbered.length > 0) return numbered;
  const known = KNOWN_ENTRIES.map((matches) => names.find(matches)).find(Boolean);
  return known ? [known] : [];
}

/**
 * Google Takeout delivers HTML unless JSON was asked for. Its dates depend on the language, so it is not read; and so does
 * its name, such as "MeineAktivitäten.html".
 */
export const isHtmlActivity = (name: string): boolean =>
  /(?:^|\/)MyActivity\.html$/i.test(name) || (/\.html$/i.test(name) && inGeminiFolder(name));

export const TAKEOUT_FORMAT_HINT = 'Under "Multiple formats", set My Activity to JSON';

export const HTML_ACTIVITY = `This export holds your activity as HTML. ${TAKEOUT_FORMAT_HINT}, then export again.`;
