/** How routines and their runs read. */
import { money } from "../../lib/format.ts";

export const centsText = (cents: number | undefined): string => money((cents ?? 0) / 100);

export const scheduleText = (schedule: string): string => schedule || "Manual";

export const runTime = (startedAt: string): string =>
  startedAt ? new Date(startedAt).toLocaleString() : "Not scheduled";

export const exportName = (id: string): string => `${id.replace(/[^A-Za-z0-9_-]/g, "-")}.dwq.yml`;
