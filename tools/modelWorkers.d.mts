/*
 * Gives TypeScript the types of `modelWorkers.mjs`, whose plugins emit bundled worker threads.
 */
import type { Plugin } from "vite";

export function bundleSentenceWorker(): Promise<{ name: string; source: Uint8Array }>;
export const sentenceWorkerPlugin: Plugin;
export const modelWorkersPlugin: Plugin;
