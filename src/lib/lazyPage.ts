/** Code that is fetched when it is first shown. A train's network loses single requests, which are made up for. */
import { type ComponentType, createElement, lazy } from "react";
import { doubtConnection, nextChance } from "./api/connection.ts";

const PAUSES_MS = [300, 1_000] as const;
const LONG_PAUSE_MS = 5_000;

/** Fails only when several tries in a row have. */
export async function fetchCode<T>(load: () => Promise<T>): Promise<T> {
  for (const pause of PAUSES_MS) {
    try {
      return await load();
    } catch {
      await nextChance(pause);
    }
  }
  return load();
}

/** A part of a page, such as a dialog. Until it has arrived the page does without it, however long that takes. */
export function lazyPart<Props extends object>(load: () => Promise<{ default: ComponentType<Props> }>) {
  return lazy(async () => {
    for (;;) {
      try {
        return await fetchCode(load);
      } catch {
        doubtConnection();
        await nextChance(LONG_PAUSE_MS);
      }
    }
  });
}

type PageModule = { default: ComponentType | undefined } | undefined;

const failed = new Set<() => void>();

/** React remembers a failed load for good; after this, the page is fetched anew when it is next drawn. */
export function forgetFailedPages(): void {
  for (const renew of failed) renew();
  failed.clear();
}

export function lazyPage(load: () => Promise<PageModule>): ComponentType {
  const create = () =>
    lazy(async () => {
      try {
        const Page = (await fetchCode(load))?.default;
        // A load that was cancelled ends without a module; the error boundaries know it by this text.
        if (!Page) throw new Error("ChunkLoadError: the page did not arrive.");
        return { default: Page };
      } catch (failure) {
        failed.add(() => {
          Page = create();
        });
        throw failure;
      }
    });
  let Page = create();
  return () => createElement(Page);
}
