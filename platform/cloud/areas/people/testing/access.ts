/*
 * Fills the owner's account with a space, a team, an invitation, a room entry and two whiteboards,
 * with the secret in each of them. The team comes before the invitation, the room and its board,
 * which need its id. What is returned are the paths of this area, the ids of the things made, and
 * a function that builds a request body around an id.
 */
import type { CreateAccessFixture } from "../../../testing/areaFixtures.ts";

export default (async ({ owner, secret }) => {
  const ask = async (command: string, args: object) => (await owner.post(`/v1/people/${command}`, args)).body;
  const { space } = (await owner.post("/v1/rooms/spaces", { name: secret })).body;
  const { team } = await ask("CREATE_TEAM", { name: secret });
  const { invite_id } = await ask("INVITE_TEAM_MEMBER", { id: team.id, email: `${secret}@example.org` });
  const { rooms } = await ask("LIST_ROOMS", { spaceId: team.id });
  const { entry } = await ask("POST_ROOM_ENTRY", { roomId: rooms[0].id, content: secret });
  const { whiteboard: ofTeam } = await ask("CREATE_WHITEBOARD", { title: secret, spaceId: team.id });
  const { whiteboard: ofOwner } = await ask("CREATE_WHITEBOARD", { title: secret });
  return {
    paths: ["/v1/people/", "/v1/rooms/spaces", "/v1/invites"],
    ids: [space.id, team.id, rooms[0].id, ofTeam.id, ofOwner.id],
    // One id is set under every name by which these commands may refer to a thing, so a single
    // body fits many of them.
    fields: (id) => ({
      id,
      space_id: id,
      spaceId: id,
      roomId: id,
      boardId: id,
      memberId: owner.id,
      inviteId: invite_id,
      name: "x",
      content: "x",
      contents: ["x"],
      positions: [{ entryId: entry.id, x: 1, y: 1 }],
      updateBase64: "AAA=",
      email: "x@example.org",
      title: "x",
    }),
  };
}) satisfies CreateAccessFixture;
