/** Reads out what a search has found once the typing rests. That it found nothing, a page says by itself. */
import { useEffect } from "react";
import { pluralize } from "#common/text.ts";
import { announce } from "../helpers/speakNews.ts";
import { useSettledValue } from "./useSettledValue.ts";

const TYPING_MS = 900;

/** `hasMore` says that the list goes on, so that `count` is that of its first pages. */
export function useFoundNews(
  words: string,
  count: number | undefined,
  noun: string,
  nouns?: string,
  hasMore = false,
): void {
  const isFound = words.trim() !== "" && count !== undefined && count > 0;
  const [news] = useSettledValue(
    isFound ? `${hasMore ? "More than " : ""}${pluralize(count, noun, nouns)} for “${words.trim()}”` : "",
    TYPING_MS,
  );
  useEffect(() => {
    if (news) announce(news);
  }, [news]);
}
