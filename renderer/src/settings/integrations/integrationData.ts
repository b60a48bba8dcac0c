/** What the integrations section reads, and its words for a tool's state. */

import { errorText } from "#ui/index.ts";
import {
  captureBridge,
  type DeveloperTool,
  type Integration,
  integrationsBridge,
  type Result,
} from "../../lib/bridge/index.ts";
import { formatDateTime } from "../../lib/format.ts";

export type PermissionGuidance = Result<"capture.getPermissionGuidance">;

export const INTEGRATION_NAMES: Record<DeveloperTool, string> = {
  "claude-desktop": "Claude Desktop",
  "claude-code": "Claude Code",
  "cursor-mcp": "Cursor",
  vscode: "VS Code",
  gemini: "Gemini CLI",
  zed: "Zed",
  cline: "Cline",
  roo: "Roo Code",
  jetbrains: "JetBrains IDEs",
};

export interface IntegrationData {
  rows?: Integration[];
  guidance?: PermissionGuidance;
  /** The messages of what could not be read. */
  error: string;
}

/** One of the two may fail without taking the other with it. */
export async function loadIntegrationData(): Promise<IntegrationData> {
  const [rows, guidance] = await Promise.allSettled([
    integrationsBridge.list(),
    captureBridge.getPermissionGuidance(),
  ]);
  // With the daemon out of reach, both say the same.
  const failures = [rows, guidance]
    .filter((result) => result.status === "rejected")
    .map(({ reason }) => errorText(reason, "Unable to load integration data."));
  return {
    ...(rows.status === "fulfilled" ? { rows: rows.value } : {}),
    ...(guidance.status === "fulfilled" ? { guidance: guidance.value } : {}),
    error: [...new Set(failures)].join(" "),
  };
}

export function integrationStatus({
  configured,
  detected,
  captureEnabled,
  lastCaptureAt,
}: Pick<Integration, "configured" | "detected" | "captureEnabled" | "lastCaptureAt">): string {
  const state = configured ? "MCP configured" : detected ? "Ready to connect" : "App not detected yet";
  if (captureEnabled === false) return `${state} · Capture paused`;
  return lastCaptureAt ? `${state} · Last capture ${formatDateTime(lastCaptureAt)}` : state;
}
