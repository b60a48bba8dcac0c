/** Recall by words and by meaning: how fast it is in a large account, and whether questions get what answers them. */
import { importWithVite } from "./service/importWithVite.ts";
import type * as LargeMemory from "./service/largeMemory.ts";
import type * as RecallQuality from "./service/recallQuality.ts";

export const run = async () => [
  ...(await (await importWithVite<typeof LargeMemory>("/bench/service/largeMemory.ts")).run()),
  ...(await (await importWithVite<typeof RecallQuality>("/bench/service/recallQuality.ts")).run()),
];
