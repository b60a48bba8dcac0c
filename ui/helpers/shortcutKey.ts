/**
 * The key of a shortcut, in small letters. An Arabic or Russian keyboard gives "ن" or "л" for Ctrl+K, and a Mac gives "≈"
 * for Alt+X: there the key's place tells. A Latin letter decides itself: on a Polish Mac, Alt+X types "ź".
 */
export function shortcutKey({ key, code = "" }: { readonly key: string; readonly code?: string }): string {
  if (/^[ -~\p{sc=Latin}]/u.test(key)) return key.toLowerCase();
  return code === "Comma" ? "," : (/^Key([A-Z])$/.exec(code)?.[1] ?? key).toLowerCase();
}

/** Ctrl or Cmd with the key. With Shift it is another shortcut, which browsers have for themselves. */
export const isShortcut = (event: KeyboardEvent, key: string): boolean =>
  (event.ctrlKey || event.metaKey) && !event.shiftKey && shortcutKey(event) === key;
