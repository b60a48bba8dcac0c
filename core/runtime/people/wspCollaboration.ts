/**
 * Spaces, members and presence read from the peer network itself, through a client that the caller brings.
 * The application serves the window from the daemon; this stands beside it for hosts that run without one.
 */
import type { EmitEvent } from "../../bridge/eventBus.ts";

export const DEFAULT_WSP3_UDP_ENDPOINT = "wsp3://127.0.0.1:52474";

/**
 * The calls that the provider below makes, and no more: any object with these methods will do.
 */
export interface RovelingClient {
  workspaces: { list(): Promise<{ workspace: { id: string; name: string } }[]> };
  networks: { members(spaceId: string): Promise<{ userId: string; handle: string; role: string }[]> };
  presence: {
    check(handle: string): Promise<{ handle: string; online: boolean; devices?: { lastSeen?: string }[] }>;
  };
}

export interface WspCollaborationOptions {
  readonly client?: RovelingClient;
  readonly endpoint?: string;
  readonly localToken?: string;
  readonly emit?: EmitEvent;
}

/**
 * The endpoint is checked before the client, so a wrong address is reported even when both are at
 * fault. An empty environment variable counts as unset and gives the default endpoint.
 */
export function createWspCollaborationProvider({
  client,
  endpoint = process.env.WSP3_UDP_ENDPOINT || DEFAULT_WSP3_UDP_ENDPOINT,
  localToken = process.env.WSP_LOCAL_TOKEN,
}: WspCollaborationOptions = {}) {
  if (!endpoint.startsWith("wsp3://"))
    throw new Error("Wsp collaboration requires a pure WSP/3 UDP endpoint (wsp3://host:52474)");
  // The token is used here for the choice of message alone: with one, the client is what's
  // missing; without one, the token is named.
  if (!client)
    throw new Error(
      localToken?.trim()
        ? "This application carries no RovelingClient; pass one in."
        : "WSP_LOCAL_TOKEN is required to initialize RovelingClient",
    );

  return {
    async listSpaces() {
      const entries = await client.workspaces.list();
      // `type` and `synced` are constants, not something the network has said.
      return entries.map(({ workspace: { id, name } }) => ({
        id,
        name,
        type: "team" as const,
        synced: true,
      }));
    },
    async listMembers(spaceId: string) {
      // A failed call gives an empty list, which the caller can't tell from a space without
      // members. The other two methods pass their failures on.
      const members = await client.networks.members(spaceId).catch(() => []);
      return members.map(({ userId, handle, role }) => ({ id: userId, handle, role }));
    },
    async getMemberPresence(wanted: string) {
      const { handle, online, devices } = await client.presence.check(wanted);
      // Taken from the first device in the list, whichever was seen last; undefined when there is
      // none.
      return { handle, online, lastSeen: devices?.[0]?.lastSeen };
    },
  };
}
