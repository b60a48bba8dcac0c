/** Spaces as the web app reaches them, and the links that invite into one. */

import { spacesApi } from "#common/api/spaces.ts";
import { oneOf } from "#common/normalise.ts";
import { RIGHT_OF_ROLE, ROLES, type Space } from "#node/people/members.ts";
import { notFound, refuse, sentToOther } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createAccounts } from "../../../services/accounts.ts";
import { createOneTimeTokens } from "../../../services/auth/tokens.ts";
import { createVerification } from "../../../services/auth/verification.ts";
import { createDirectory } from "../../../services/directory.ts";
import { createAccountPeople } from "../../../services/people.ts";
import { createTeamSettings } from "../../../services/teams/teamSettings.ts";
import { createLeaving } from "../leaving.ts";

export default defineRoutes(spacesApi, ({ use }) => {
  const { members, spaces, rooms, invitations, boardParticipants } = use(createAccountPeople);
  const leave = use(createLeaving);
  const [accounts, directory, tokens] = [use(createAccounts), use(createDirectory), use(createOneTimeTokens)];
  const [verification, settings] = [use(createVerification), use(createTeamSettings)];

  // The owner's handle is looked up only if the account still exists, because `directory.require`
  // is not meant for an id without one. Any right other than "read" counts as being allowed to
  // write.
  const summarise = ({ id, name, type, role, ownerId }: Space) => ({
    id,
    name,
    type,
    role,
    may_write: RIGHT_OF_ROLE[role] !== "read",
    room_count: rooms.countOfSpace(id),
    owner: accounts.findById(ownerId) && directory.require(ownerId).handle,
  });
  const noSuchMember = () => notFound("This person is not a member.");

  // Turns a link's token into its invitation, or throws. An expired token gives 410. An unknown
  // token and one whose invitation can no longer be found both give 404 with the same words.
  function requireInvitation(token: string) {
    const link = tokens.read<{ id: string }>("space-invite", token);
    if (link === "expired") throw refuse(410, "invite_expired", "This invite has expired.");
    const invitation = link && invitations.find(link.id);
    if (!invitation) throw refuse(404, "not_found", "This invite is no longer valid.");
    return invitation;
  }

  return {
    "GET /v1/rooms/spaces": ({ account }) => ({ spaces: members.spacesOf(account.id).map(summarise) }),
    "POST /v1/rooms/spaces": ({ account, body }) => ({ space: summarise(spaces.add(account.id, body)) }),

    "GET /v1/rooms/spaces/:id/members": ({ account, params }) => {
      // Comes before the list is read, so that a caller without the right to read gets no names.
      // It also yields the team type that is needed below.
      const { teamType } = members.admit(account.id, params.id, "read");
      // Prepared once for the caller and then asked for each member.
      const listBoardsWith = boardParticipants.listBoardsWith(account.id);
      return {
        members: members.of(params.id).map(({ id, role }) => {
          const { display_name, handle } = directory.require(id);
          const entered_keys = settings.listKeysEnteredBy(params.id, id);
          // In a space without a team type this is null, and spreading null adds nothing, so the
          // answer has no `your_whiteboards` field at all.
          const left = teamType && { your_whiteboards: listBoardsWith(id) };
          return { user_id: id, display_name, handle, role, entered_keys, ...left };
        }),
      };
    },
    "PATCH /v1/rooms/spaces/:id/members/:userId/role": ({ account, params, body }) => {
      if (!members.changeRole(account.id, params.id, params.userId, body.role)) throw noSuchMember();
      return {};
    },
    "DELETE /v1/rooms/spaces/:id/members/:userId": async ({ account, params }) => {
      // Read before `leave`, since callers can remove themselves and would then no longer be found
      // as a member. A caller who is no member counts as being in no team.
      const isTeam = Boolean(members.find(account.id, params.id)?.teamType);
      if (!(await leave(account, params.id, params.userId, !isTeam))) throw noSuchMember();
      return {};
    },

    "GET /v1/rooms/spaces/:id/invites": ({ account, params }) => ({
      invites: invitations
        .pendingIn(members.admit(account.id, params.id, "manage").id)
        .map(({ id, email, role, expiresAt }) => ({ id, email, role, expires_at: expiresAt })),
    }),
    "DELETE /v1/rooms/spaces/:id/invites/:inviteId": ({ account, params }) => {
      // The arguments are worked out first, so the right to manage is checked before anything is
      // revoked.
      if (!invitations.revoke(members.admit(account.id, params.id, "manage").id, params.inviteId))
        throw notFound("This invite is no longer pending.");
      return {};
    },
    "POST /v1/rooms/spaces/:id/invites": ({ account, params, body }) => ({
      expires_at: invitations.invite(account.id, params.id, body.email, oneOf(body.role, ROLES, "member"))
        .expiresAt,
    }),

    "GET /v1/invites/:token": ({ params }) => {
      // The handler takes no account: whoever holds the token can read what the invite is about
      // before signing in.
      const { spaceId, role, inviterId, expiresAt } = requireInvitation(params.token);
      // The question is whether the inviter, not the reader, may still read the space.
      const space = members.admit(inviterId, spaceId, "read");
      return {
        space_name: space.name,
        space_type: space.type,
        is_team: space.teamType !== null,
        // As in the mail that led here.
        inviter_name: accounts.get(inviterId).email,
        role,
        expires_at: expiresAt,
      };
    },

    "POST /v1/invites/:token/accept": ({ account, params }) => {
      const invitation = requireInvitation(params.token);
      const isTheirs = invitation.email === account.email;
      // An invite sent to another address is refused, except for somebody who is already a member.
      // That person gets through to the space, but their address is not confirmed below.
      if (!isTheirs && !members.find(account.id, invitation.spaceId)) throw sentToOther();
      invitations.accept(invitation, account.id);
      // The token went to the invited address, so using it from the account with that address
      // shows that its mail is read by the same person. This comes after `accept`, so an invite
      // that fails there confirms nothing.
      if (isTheirs) verification.confirmByInvitation(account.id);
      return { space_id: invitation.spaceId };
    },
  };
});
