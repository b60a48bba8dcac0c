/**
 * Files and folders of the core process. The self-check replaces the data directory while the process loads,
 * so ask for a path at each use and keep none.
 */
import { homedir } from "node:os";
import { join } from "node:path";
import { relativePathWithin } from "#node/relativePathWithin.ts";
import type { Shell } from "./shell/types.ts";

const DATA_FILES = {
  agentBrowserOwner: "agent-browser-owner.json",
  agentBrowserSites: "agent-browser-sites.json",
  conversationRecall: "conversation-recall",
  daemonLog: "driftwell-runtime.log",
  identityState: "identity-state.json",
  privacySettings: "privacy-settings.json",
  privateModeChoices: "private-mode-choices.json",
  retrievalIndex: "retrieval-index.enc.json",
  sharedTurns: "shared-turns.txt",
  shares: "shares.json",
  traceLedger: "trace-ledger.jsonl",
  unbookedCalls: "unbooked-calls.json",
  usageLedger: "usage-telemetry.json",
  vault: "vault",
  workGrants: "work-grants.json",
} as const;

export const dataPath = (shell: Pick<Shell, "paths">, name: keyof typeof DATA_FILES): string =>
  join(shell.paths.userData, DATA_FILES[name]);

/** Where the user finds what their other devices share with this one. */
export const receivedFolder = (): string => join(homedir(), "Corvane");
export const isReceived = (path: string): boolean => relativePathWithin(receivedFolder(), path) !== undefined;
export const holdsReceived = (folder: string): boolean =>
  relativePathWithin(folder, receivedFolder()) !== undefined;

/** The window's built page. */
export const rendererFile = (shell: Pick<Shell, "paths">): string =>
  join(shell.paths.application, "dist/renderer/index.html");
