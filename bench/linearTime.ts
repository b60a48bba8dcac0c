/** Looks for what a hostile text keeps busy, in all that the service reads texts with. */
import { importWithVite } from "./service/importWithVite.ts";
import type * as LinearTime from "./service/linearTime.ts";

export const run = async () =>
  (await importWithVite<typeof LinearTime>("/bench/service/linearTime.ts")).run();
