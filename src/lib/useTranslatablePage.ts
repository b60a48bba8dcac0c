/**
 * Lets the browser translate a page whose text stays as it is while one reads: help, legal texts and the way in. All
 * others change under the translation, so the document forbids it.
 */
import { useEffect } from "react";

export function useTranslatablePage(): void {
  useEffect(() => {
    const root = document.documentElement;
    const ban = document.querySelector('meta[name="google"][content="notranslate"]');
    root.translate = true;
    ban?.remove();
    return () => {
      root.translate = false;
      if (ban) document.head.append(ban);
    };
  }, []);
}
