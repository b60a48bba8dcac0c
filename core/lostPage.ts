/** A window whose page has lost its process would stay there, dead. */
import type { Shell, ShellWindow } from "./shell/types.ts";

/** A page that is lost again within this time would be lost for ever, so the user is asked. */
const STEADY_MS = 60_000;

const STOPPED = {
  title: "Corvane Desktop stopped working",
  message: "The window's page has stopped working again.",
  detail: "Your conversations and vaults are not affected.",
  buttons: ["Close the window", "Try again"] as [string, string],
};

export function bringBackLostPage(
  window: ShellWindow,
  { shell, now = () => performance.now() }: { shell: Pick<Shell, "showWarning">; now?: () => number },
): void {
  let lostAt = Number.NEGATIVE_INFINITY;
  const bringBack = async () => {
    const isFirst = now() - lostAt > STEADY_MS;
    lostAt = now();
    const comesBack = isFirst || (await shell.showWarning(STOPPED).catch(() => 0)) === 1;
    // A page that is lost while it loads is reported once more.
    if (comesBack) await window.reload().catch(() => {});
    else window.close();
  };
  window.onWindow("page-gone", () => void bringBack());
}
