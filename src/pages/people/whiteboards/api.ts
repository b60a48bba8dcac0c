/** The requests of the whiteboard pages. */
import type { chatApi } from "#common/api/chat.ts";
import type { InputOf } from "#common/api/contract.ts";
import type { whiteboardsApi } from "#common/api/people/whiteboards.ts";
import { pathSegment } from "#common/pathSegment.ts";
import { clientFor } from "../../../lib/api/clientFor.ts";
import { personaStore } from "../../../lib/stores/personas.ts";
import { loadOwnKeys } from "../../../lib/vault/ownKeys.ts";

/**
 * Joins two contracts because a board's question goes to the orchestrate route, next to the
 * board's own routes.
 */
const call = clientFor<typeof whiteboardsApi & typeof chatApi>();

/**
 * Read from the contract instead of written out, so a field that changes there is reported where
 * ParticipantCard sends a role or a muted cursor.
 */
type ParticipantChange = InputOf<
  (typeof whiteboardsApi)["PATCH /v1/whiteboards/:id/participants/:userId"],
  "body"
>;

export const listWhiteboards = async () => (await call("GET /v1/whiteboards")).whiteboards;
export const createWhiteboard = (title: string) => call("POST /v1/whiteboards", { body: { title } });
export const loadWhiteboard = (id: string) => call("GET /v1/whiteboards/:id", { params: { id } });
export const renameWhiteboard = (id: string, title: string) =>
  call("PATCH /v1/whiteboards/:id", { params: { id }, body: { title } });
/**
 * Sends DELETE, yet the board can come back: restoreWhiteboard sets its status to "active" again.
 */
export const archiveWhiteboard = (id: string) => call("DELETE /v1/whiteboards/:id", { params: { id } });
export const restoreWhiteboard = (id: string) =>
  call("PATCH /v1/whiteboards/:id", { params: { id }, body: { status: "active" } });

export const listVersions = async (id: string) =>
  (await call("GET /v1/whiteboards/:id/versions", { params: { id } })).versions;
export const loadVersion = async (id: string, versionId: string) =>
  (await call("GET /v1/whiteboards/:id/versions/:versionId", { params: { id, versionId } })).blocks;
export const restoreVersion = (id: string, versionId: string) =>
  call("POST /v1/whiteboards/:id/versions/:versionId/restore", { params: { id, versionId } });

/**
 * Shares its route with createInviteLink, and the body tells the two apart: an email and a
 * spending cap here, a number of uses and a lifetime there.
 */
export const inviteGuest = (id: string, email: string, spend_cap_usd: number) =>
  call("POST /v1/whiteboards/:id/invite", { params: { id }, body: { email, spend_cap_usd } });
export async function createInviteLink(id: string): Promise<string> {
  // Asks for a token that serves one person within 24 hours, so each further guest needs a new
  // link.
  const { token } = await call("POST /v1/whiteboards/:id/invite", {
    params: { id },
    body: { maxUses: 1, expiresInHours: 24 },
  });
  // Built on the origin of the open page. The last part of the path is the token that
  // joinWhiteboard trades for the board's id.
  return `${location.origin}/join/${token}`;
}
export const joinWhiteboard = async (token: string) =>
  (await call("POST /v1/whiteboards/join", { body: { token } })).id;

export const listParticipants = async (id: string) =>
  (await call("GET /v1/whiteboards/:id/participants", { params: { id } })).participants;
export const sendHeartbeat = (id: string) =>
  call("POST /v1/whiteboards/:id/participants/heartbeat", { params: { id } });
export const changeParticipant = (id: string, userId: string, body: ParticipantChange) =>
  call("PATCH /v1/whiteboards/:id/participants/:userId", { params: { id, userId }, body });
export const removeParticipant = (id: string, userId: string) =>
  call("DELETE /v1/whiteboards/:id/participants/:userId", { params: { id, userId } });

/**
 * Rejects when the own keys cannot be loaded or the request fails, and AiBlock's action then shows
 * the error.
 */
export async function askOnBoard(id: string, prompt: string, isRaw: boolean): Promise<string> {
  // Raw mode turns the context off and also leaves out the behaviour. Otherwise the behaviour is
  // read from the store at the moment of asking, so a switch made just before counts.
  const context = isRaw
    ? { prompt_options: { context_strategy: "off" } }
    : { behavior_id: personaStore.getState().activeId };
  // Without streaming the answer arrives whole, and can go into the block as one change. The keys
  // are awaited while the body is built, so nothing is sent before they are there.
  const reply = await call("POST /v1/orchestrate", {
    body: { prompt, stream: false, whiteboard_id: id, endpoints: await loadOwnKeys(), ...context },
  });
  // Not each kind of reply has `content`, so its presence is checked first. A missing or empty one
  // becomes an empty string, which keeps the promised type.
  return ("content" in reply && reply.content) || "";
}

/** On the host that served the page, not at the API's address. */
export const socketUrl = (id: string) =>
  `${location.protocol === "https:" ? "wss" : "ws"}://${location.host}/ws/whiteboard/${pathSegment(id)}`;
