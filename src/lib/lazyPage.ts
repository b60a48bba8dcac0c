/** Code that is fetched when it is first shown. A train's network loses single requests, which are made up for. */
import { type ComponentType, createElement, lazy, useEffect, useState } from "react";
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

/** For what one part of a page lacks: it is asked for again until it is there, however long that takes. */
async function fetchPart<T>(load: () => Promise<T>): Promise<T> {
  for (;;) {
    try {
      return await fetchCode(load);
    } catch {
      doubtConnection();
      await nextChance(LONG_PAUSE_MS);
    }
  }
}

type PartModule<Props> = { default: ComponentType<Props> };

/** A part of a page, such as a dialog. Until it has arrived the page does without it. */
export const lazyPart = <Props extends object>(load: () => Promise<PartModule<Props>>) =>
  lazy(() => fetchPart(load));

interface FollowingPart<Props> {
  /** Undefined until it has arrived. */
  Part: ComponentType<Props> | undefined;
  fetch(): Promise<void>;
}

/** A part that most visits need, but not at first sight: `usePart` fetches it as soon as the page stands. */
export function followingPart<Props extends object>(
  load: () => Promise<PartModule<Props>>,
): FollowingPart<Props> {
  let fetching: Promise<void> | undefined;
  const part: FollowingPart<Props> = {
    Part: undefined,
    fetch() {
      fetching ??= fetchPart(load).then((module) => {
        part.Part = module.default;
      });
      return fetching;
    },
  };
  return part;
}

/** The part once it has arrived; what stands in its place until then is the page's choice. */
export function usePart<Props>(part: FollowingPart<Props>): ComponentType<Props> | undefined {
  const [Part, setPart] = useState(() => part.Part);
  useEffect(() => {
    if (!Part) void part.fetch().then(() => setPart(() => part.Part));
  }, [part, Part]);
  return Part;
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
