/*
 * Fills an owner's account, through the service's own endpoints, with spaces, a room entry,
 * whiteboards, a key, a memory and a group that carry the secret in their names or contents. It
 * returns the path prefixes of this area, the ids of what was made, and a function that builds a
 * request body around a given id.
 */
import type { CreateAccessFixture } from "../../../testing/areaFixtures.ts";

export default (async ({ owner, secret }) => {
  const ask = async (command: string, args: object) => (await owner.post(`/v1/people/${command}`, args)).body;
  const { space } = (await owner.post("/v1/rooms/spaces", { name: secret })).body;
  const { team } = await ask("CREATE_TEAM", { name: secret });
  const { invite_id } = await ask("INVITE_TEAM_MEMBER", { id: team.id, email: `${secret}@example.org` });
  // A new team has to come with a room of its own, since the entry below goes into the first one
  // listed.
  const { rooms } = await ask("LIST_ROOMS", { spaceId: team.id });
  const { entry } = await ask("POST_ROOM_ENTRY", { roomId: rooms[0].id, content: secret });
  const { whiteboard: ofTeam } = await ask("CREATE_WHITEBOARD", { title: secret, spaceId: team.id });
  const { whiteboard: ofOwner } = await ask("CREATE_WHITEBOARD", { title: secret });
  await owner.post(`/v1/teams/${team.id}/keys/openai`, { key: secret, label: secret });
  const { memory } = (await owner.post(`/v1/teams/${team.id}/memory`, { content: secret })).body;
  const { body: blockBoard } = await owner.post("/v1/whiteboards", { title: secret });
  const { group } = (await owner.post("/v1/social/groups", { name: secret, description: secret })).body;
  await owner.post(`/v1/social/groups/${group.id}/threads`, { title: secret, content: secret });
  return {
    paths: [
      "/v1/people/",
      "/v1/rooms/spaces",
      "/v1/rooms/room",
      "/v1/invites",
      "/v1/teams/",
      "/v1/whiteboards/",
      "/v1/social/groups/",
      "/v1/social/shared",
    ],
    ids: [
      space.id,
      team.id,
      rooms[0].id,
      ofTeam.id,
      ofOwner.id,
      blockBoard.id,
      group.id,
      memory.id,
      owner.id,
    ],
    // The id is repeated under each name by which a request may refer to its target. The member,
    // the invite and the entry keep their real ids, whatever id is given.
    fields: (id) => ({
      id,
      space_id: id,
      spaceId: id,
      roomId: id,
      boardId: id,
      memberId: owner.id,
      inviteId: invite_id,
      userId: id,
      name: "x",
      role: "member",
      mode: "planning",
      message: "x",
      content: "x",
      contents: ["x"],
      positions: [{ entryId: entry.id, x: 1, y: 1 }],
      updateBase64: "AAA=",
      email: "x@example.org",
      title: "x",
    }),
  };
}) satisfies CreateAccessFixture;
