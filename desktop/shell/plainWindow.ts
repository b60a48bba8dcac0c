/**
 * The window where there is no X server, driven by the browser's own protocol: it can be made small but not
 * hidden, and one that became too small can only be made larger again.
 */
import type { Browser } from "./browser.ts";
import type { NativeWindow } from "./x11.ts";

interface Bounds {
  width?: number;
  height?: number;
  windowState?: "normal" | "minimized";
}

export async function setBounds({ browser }: Browser, bounds: Bounds): Promise<void> {
  const { targetInfos } = await browser.send("Target.getTargets");
  const targetId = targetInfos.find(({ type }) => type === "page")?.targetId;
  const { windowId } = await browser.send("Browser.getWindowForTarget", { targetId });
  await browser.send("Browser.setWindowBounds", { windowId, bounds });
}

export function createPlainWindow(browser: Browser): NativeWindow {
  const least = { width: 0, height: 0 };
  // The window may have closed meanwhile.
  const change = (bounds: Bounds) => void setBounds(browser, bounds).catch(() => {});
  return {
    show: () => change({ windowState: "normal" }),
    hide: () => change({ windowState: "minimized" }),
    focus() {},
    setMinimumSize: (width, height) => void Object.assign(least, { width, height }),
    resized(width, height) {
      if (width >= least.width && height >= least.height) return;
      change({ width: Math.max(width, least.width), height: Math.max(height, least.height) });
    },
  };
}
