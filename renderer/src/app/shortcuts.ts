/** The window's two keyboard shortcuts, the same on every system. */
type ShortcutAction = "command-palette" | "settings";

export function shortcutAction(
  press: Pick<KeyboardEvent, "key" | "ctrlKey" | "metaKey">,
): ShortcutAction | undefined {
  if (!press.ctrlKey && !press.metaKey) return undefined;
  if (press.key === "k" || press.key === "K") return "command-palette";
  return press.key === "," ? "settings" : undefined;
}
