/** Recall by words and by meaning in a large account. */
import { importWithVite } from "./service/importWithVite.ts";
import type * as LargeMemory from "./service/largeMemory.ts";

export const run = async () =>
  (await importWithVite<typeof LargeMemory>("/bench/service/largeMemory.ts")).run();
