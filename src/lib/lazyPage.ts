/** A page whose code is fetched when it is first shown. */
import { type ComponentType, createElement, lazy } from "react";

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
        const Page = (await load())?.default;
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
