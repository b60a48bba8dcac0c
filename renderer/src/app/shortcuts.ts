/** The window's two keyboard shortcuts, the same on every system. */
import { shortcutKey } from "#ui/helpers/shortcutKey.ts";

type ShortcutAction = "command-palette" | "settings";

export function shortcutAction(
  press: Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey"> & { readonly code?: string },
): ShortcutAction | undefined {
  if (!press.ctrlKey && !press.metaKey) return undefined;
  const key = shortcutKey(press);
  if (key === "k") return "command-palette";
  return key === "," ? "settings" : undefined;
}
