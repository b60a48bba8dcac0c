/** A phone that locks itself cuts the line: the service then stops the models that it has asked, and their work is lost. */

/** The screen stays on until the returned function is called. */
export function keepAwake(): () => void {
  let lock: Promise<WakeLockSentinel | undefined> | undefined;
  function hold(): void {
    if (document.hidden) return;
    // Only pages with a safe address have it, and a phone with little power refuses.
    lock = (navigator as Partial<Navigator>).wakeLock?.request("screen").catch(() => undefined);
  }
  hold();
  // Browsers let go of it whenever the page is hidden.
  document.addEventListener("visibilitychange", hold);
  return () => {
    document.removeEventListener("visibilitychange", hold);
    void lock?.then((held) => held?.release());
  };
}
