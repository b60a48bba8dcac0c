/** Developer tools that can use the local history: the bundled tool finds them and sets them up. */

import { asRecord, capList, clampNumber, cutText, isRecord, parseJson } from "#common/normalise.ts";
import { CodedError } from "#node/errors.ts";
import type { Result } from "../bridge/contract.ts";
import type { Provider } from "../bridge/providers.ts";
import type { ReplyOf, UnreadItem } from "./daemonCommands.ts";
import type { IpcClient } from "./driftwellIpcClient.ts";
import { runTool } from "./toolRunner.ts";

type Integration = Result<"integrations.list">["integrations"][number];
type Capture = UnreadItem<ReplyOf<"LIST_CAPTURES">["tools"]>;
type Target = Integration["id"];

/** What the tool is told to set each of them up. */
const INSTALL_ARGUMENTS: Readonly<Record<Target, readonly string[]>> = {
  "claude-desktop": ["mcp", "install", "claude-desktop", "--local"],
  "claude-code": ["install-hook", "claude-code"],
  "cursor-mcp": ["mcp", "install", "cursor", "--local"],
  vscode: ["mcp", "install", "vscode", "--local"],
  gemini: ["install-hook", "gemini"],
  zed: ["mcp", "install", "zed", "--local"],
  cline: ["mcp", "install", "cline", "--local"],
  roo: ["mcp", "install", "roo", "--local"],
  jetbrains: ["install-hook", "jetbrains"],
};
/**
 * Object.hasOwn and not `in`, which would also accept inherited names such as "toString" and then
 * look up arguments that are no list.
 */
const isTarget = (id: unknown): id is Target =>
  typeof id === "string" && Object.hasOwn(INSTALL_ARGUMENTS, id);

const runIntegrationTool = (cliPath: string, args: readonly string[]) =>
  runTool(cliPath, args, {
    timeoutMs: 20_000,
    timeout: ["INTEGRATIONS_TIMEOUT", "Integration setup timed out."],
    tooLarge: ["INTEGRATIONS_RESPONSE_TOO_LARGE", "Integration setup returned too much output."],
    failedCode: "INTEGRATIONS_CLI_FAILED",
    // The user sees at most the first 300 characters of what the tool reported, or the general
    // sentence when it reported nothing.
    failedMessage: (errorText) => errorText.slice(0, 300) || "Integration setup failed.",
  });

export interface DeveloperIntegrationsOptions {
  readonly cliPath: string;
  /**
   * Replaces the real tool run. It has to resolve to the tool's output as text, which list parses
   * as JSON.
   */
  readonly run?: (cliPath: string, args: readonly string[]) => Promise<string>;
  /** Tells what is captured from each tool; without it the list says nothing about that. */
  readonly client?: IpcClient;
}

/**
 * An empty path throws here, when the provider is made, and not at the first call.
 */
export function createDeveloperIntegrationsProvider(
  options: DeveloperIntegrationsOptions,
): Provider<"integrations"> {
  const { cliPath, run = runIntegrationTool, client } = options;
  if (!cliPath) throw new CodedError("INTEGRATIONS_CLI_MISSING", "The bundled dw command is unavailable.");

  async function captures(): Promise<Map<unknown, Capture>> {
    // No client and a failed request both end with `tools` undefined, so the list from the tool
    // does not depend on a running daemon.
    const { tools } = (await client?.request("LIST_CAPTURES").catch(() => undefined)) ?? {};
    // Keyed by the tool's id for the lookup in list. If an id comes twice, the later entry counts.
    return new Map(
      capList(tools, Number.POSITIVE_INFINITY, (tool) => {
        const capture: Capture = asRecord(tool);
        return [capture.toolId, capture] as const;
      }),
    );
  }

  async function list(): Promise<{ integrations: Integration[] }> {
    // The tool's answer decides which integrations there are; the captures only add to them, and
    // are asked for once this answer has proved to be an object.
    const output = parseJson(await run(cliPath, ["--json", "install-hook", "--list"]));
    if (!isRecord(output))
      throw new CodedError(
        "INTEGRATIONS_INVALID_RESPONSE",
        "The dw command returned an invalid integration status.",
      );
    const captured = await captures();
    const integrations = capList(output.integrations, Number.POSITIVE_INFINITY, (entry) => {
      const { id, method, hint, detected, configured } = asRecord(entry);
      // An id without install arguments is left out, so install has a command for each one listed.
      if (!isTarget(id)) return undefined;
      // Defaults differ on purpose below: `detected` and `configured` need an explicit true, while
      // a capture entry counts as enabled unless it says false. Without an entry the capture
      // fields are missing altogether.
      const capture = captured.get(id);
      return {
        id,
        method: cutText(method, 80) || "MCP server",
        hint: cutText(hint, 80) || id,
        detected: detected === true,
        configured: configured === true,
        ...(capture && {
          captureEnabled: capture.enabled !== false,
          ...(typeof capture.lastEventAt === "string" && { lastCaptureAt: capture.lastEventAt.slice(0, 40) }),
          eventsPerMin: clampNumber(capture.eventsPerMin),
        }),
      };
    });
    // Bounds the list to the number of known targets, nine. Unknown entries are gone by now, so
    // they can't push a known one out.
    return { integrations: integrations.slice(0, Object.keys(INSTALL_ARGUMENTS).length) };
  }

  return {
    list,
    async install({ target }) {
      // The type does not hold at run time, and the target picks the arguments of a command, so it
      // is checked again.
      if (!isTarget(target))
        throw new CodedError("INTEGRATION_TARGET_INVALID", "Unsupported developer integration.");
      await run(cliPath, INSTALL_ARGUMENTS[target]);
      // A run without an error is not taken as proof: the tool is asked afresh, and a target that
      // is missing or not configured makes the installation fail.
      const { integrations } = await list();
      const integration = integrations.find(({ id }) => id === target);
      if (!integration?.configured)
        throw new CodedError("INTEGRATION_NOT_CONFIGURED", "The integration did not report as configured.");
      return { integration, restartRequired: true };
    },
  };
}
