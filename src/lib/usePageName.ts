/** Names the page in the browser's tab, and with it for who hears which page is open now. */
import { useEffect } from "react";
import { cutText } from "#common/normalise.ts";

/** Of a title in the browser's tab. */
const MOST_LETTERS = 80;

/** Without a name the page keeps that of its area. */
export function usePageName(name: string | undefined): void {
  useEffect(() => {
    if (name) document.title = `${cutText(name, MOST_LETTERS)} — Corvane`;
  }, [name]);
}
