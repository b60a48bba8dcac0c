/** Takes a one-time token out of the address bar and the history, and hands it to the page. */
import { useLayoutEffect, useState } from "react";

export function useScrubbedToken(token: string | undefined, cleanPath: string): string {
  const [kept] = useState(token ?? "");
  useLayoutEffect(() => {
    if (!kept) return;
    try {
      window.history.replaceState(window.history.state, "", cleanPath);
    } catch {
      // The address stays; the page works all the same.
    }
  }, [kept, cleanPath]);
  return kept;
}
