/** Takes files that are pasted into the composer, or dropped anywhere on the chat's page. */
import { type RefObject, useEffect, useState } from "react";
import { attachFiles } from "../controller/attachFiles.ts";
import type { ChatPage } from "../state/page.ts";

const hasFiles = (data: DataTransfer | null): data is DataTransfer => Boolean(data?.types.includes("Files"));

/** Answers whether files are held above the page. */
export function useIncomingFiles(region: RefObject<HTMLElement | null>, page: ChatPage): boolean {
  const [isAbove, setAbove] = useState(false);
  useEffect(() => {
    const listening = new AbortController();
    const { signal } = listening;
    region.current?.addEventListener(
      "paste",
      (event) => {
        const { clipboardData: data } = event;
        // A part of a text or a table that was copied from another program brings its picture along.
        const isText = ["text/plain", "text/html"].every((type) => data?.types.includes(type));
        if (!hasFiles(data) || isText) return;
        event.preventDefault();
        attachFiles(page, [...data.files]);
      },
      { signal },
    );
    for (const type of ["dragover", "drop"] as const)
      window.addEventListener(
        type,
        (event) => {
          if (!hasFiles(event.dataTransfer)) return;
          // Otherwise the browser would open the file in place of the chat.
          event.preventDefault();
          setAbove(type === "dragover");
          if (type === "drop") attachFiles(page, [...event.dataTransfer.files]);
        },
        { signal },
      );
    // Only what leaves the window leads nowhere.
    window.addEventListener("dragleave", ({ relatedTarget }) => !relatedTarget && setAbove(false), {
      signal,
    });
    return () => listening.abort();
  }, [region, page]);
  return isAbove;
}
