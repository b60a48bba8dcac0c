/** What the window's workspaces ask the daemon for: the library, routines, people and rooms. */
import { createArtifactLibraryProvider } from "../runtime/artifactLibrary.ts";
import { createDeveloperIntegrationsProvider } from "../runtime/developerIntegrations.ts";
import { createDriftwellIpcClient } from "../runtime/driftwellIpcClient.ts";
import { createCollaborationProvider } from "../runtime/people/collaboration.ts";
import { createTeamsProvider } from "../runtime/people/teams.ts";
import { createRoutineProvider } from "../runtime/routines.ts";
import { createTeskBrelProvider } from "../runtime/teskBrel.ts";
import type { Core, ProviderGroup } from "./core.ts";
import type { PrivacyGroup } from "./privacy.ts";
import { runtimeFile } from "./runtimeFile.ts";

/**
 * The group keeps no state and starts no timer, so it needs neither `stop` nor a window hook.
 */
export function createWorkspacesGroup(
  { shell, events }: Core,
  { getChoices }: Pick<PrivacyGroup, "getChoices">,
): ProviderGroup {
  // Reads the choice at the time of each call, so routines and collaboration, which share this
  // function, follow a later change. Calling `getChoices` here instead would need the privacy
  // group's choices already during the wiring.
  const findPrivateChoice = () => getChoices().get();
  return {
    // Each call builds new providers and a new daemon client, so a caller that wants shared ones
    // has to keep the result.
    providers: () => ({
      developerIntegrationsProvider: createDeveloperIntegrationsProvider({
        cliPath: runtimeFile(shell, "dw"),
        client: createDriftwellIpcClient(),
      }),
      artifactLibraryProvider: createArtifactLibraryProvider(),
      routineProvider: createRoutineProvider(undefined, findPrivateChoice),
      teamsProvider: createTeamsProvider(),
      collaborationProvider: createCollaborationProvider({ emit: events.emit, findPrivateChoice }),
      teskBrelProvider: createTeskBrelProvider(),
    }),
  };
}
