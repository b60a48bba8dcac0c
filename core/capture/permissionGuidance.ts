/** What the user has to allow on each platform before a kind of source can be captured. */
import type { Result } from "../bridge/contract.ts";

export type PermissionGuidance = Result<"capture.getPermissionGuidance">;
/**
 * Taken from the contract, so a platform added there makes the compiler ask for its text in each
 * record below.
 */
type Platform = PermissionGuidance["platform"];

/**
 * Gives a step that does not depend on the platform the same shape as the others, so the lookup
 * needs no special case.
 */
const EVERYWHERE = (step: string): Record<Platform, string> => ({ win32: step, darwin: step, linux: step });
const SITES = "Open the browser extension permissions and enable only the approved sites.";

/**
 * Each entry is a source as the contract has it, but with `steps` for all platforms in place of
 * its one `step`. The order here is the order in which the sources are returned.
 */
const SOURCES: readonly (Omit<PermissionGuidance["sources"][number], "step"> & {
  readonly steps: Record<Platform, string>;
})[] = [
  {
    id: "cli",
    name: "Command-line tools",
    summary: "Allow the dw command to connect to Corvane's local service.",
    steps: {
      win32:
        "Confirm that Corvane's local service is running. It uses a Windows named pipe and does not need a firewall exception.",
      darwin:
        "Confirm that Corvane's local service is running. It uses a local Unix socket and does not need Local Network access.",
      linux:
        "Confirm that the socket of Corvane's local service is available. No firewall permission is required for local IPC.",
    },
  },
  {
    id: "ide",
    name: "Editor adapters",
    summary: "Install and authenticate the supported editor adapter through the local service.",
    steps: EVERYWHERE(
      "Open the editor extension settings and confirm that Corvane's local service is enabled.",
    ),
  },
  {
    id: "browser",
    name: "Browser capture",
    summary: "Grant a browser extension only for sites you explicitly enable.",
    steps: {
      win32: "Open the browser extension permission page and enable only the approved sites.",
      darwin: SITES,
      linux: SITES,
    },
  },
  {
    id: "folder",
    name: "Local folders",
    summary: "Choose a folder explicitly; scanning stays inside that selected folder.",
    steps: {
      win32: "Use the folder picker and approve access when Windows asks for folder permission.",
      darwin: "Use the folder picker and approve access in Files and Folders when prompted.",
      linux: "Use the folder picker and confirm the desktop portal grants access to that folder.",
    },
  },
];

/**
 * Picks one platform's step for each source and leaves the full `steps` out of the result, which
 * has to fit the contract. Each call builds new objects, so a caller can change them without
 * touching the table.
 */
export function listPermissionGuidance(on: string = process.platform): PermissionGuidance {
  // Platforms without a text of their own get the one for Linux: "freebsd" gives "linux", and the
  // result names that platform, not the one asked for.
  const platform: Platform = on === "win32" || on === "darwin" ? on : "linux";
  return {
    platform,
    sources: SOURCES.map(({ steps, ...source }) => ({ ...source, step: steps[platform] })),
  };
}
