/** Lists and searches in a large account. */
import { importWithVite } from "./service/importWithVite.ts";
import type * as LargeAccount from "./service/largeAccount.ts";

export const run = async () =>
  (await importWithVite<typeof LargeAccount>("/bench/service/largeAccount.ts")).run();
