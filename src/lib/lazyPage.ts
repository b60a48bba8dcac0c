/** A page whose code is fetched when it is first shown. */
import { type ComponentType, lazy } from "react";

type PageModule = { default: ComponentType | undefined } | undefined;

/** A load that was cancelled ends without a module; the error boundaries know it by this text. */
export const lazyPage = (load: () => Promise<PageModule>) =>
  lazy(async () => {
    const Page = (await load())?.default;
    if (!Page) throw new Error("ChunkLoadError: the page did not arrive.");
    return { default: Page };
  });
