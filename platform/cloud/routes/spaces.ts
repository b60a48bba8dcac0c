/** Spaces as the web app reaches them, and the links that invite into one. */
import { Hono } from "hono";
import { oneOf } from "../../../common/normalise.ts";
import { SPACE_TYPES } from "../../../common/vocabulary.ts";
import { ROLES, type Space } from "../../people/members.ts";
import { emailIn } from "../accounts.ts";
import { bodyOf, type CreateFamily, refuse, type SignedIn, textIn } from "../family.ts";

/**
 * Narrows a space to the four fields the web app may see, so a field added to `Space` later stays
 * inside the service until it is named here.
 */
const shown = ({ id, name, type, role }: Space) => ({ id, name, type, role });

const createSpaceRoutes: CreateFamily = ({ people: { members, spaces, invitations }, accounts, tokens }) => {
  const open = new Hono();
  const signedIn = new Hono<SignedIn>();

  signedIn.get("/v1/rooms/spaces", (c) => c.json({ spaces: members.spacesOf(c.var.account.id).map(shown) }));

  signedIn.post("/v1/rooms/spaces", async (c) => {
    const body = await bodyOf(c);
    // "team" is the fallback type, so a request without a known type still makes a space.
    const fields = { name: textIn(body, "name", 200).trim(), type: oneOf(body.type, SPACE_TYPES, "team") };
    return c.json({ space: shown(spaces.add(c.var.account.id, fields)) });
  });

  signedIn.post("/v1/rooms/spaces/:id/invites", async (c) => {
    const body = await bodyOf(c);
    const role = oneOf(body.role, ROLES, "member");
    const { expiresAt } = invitations.invite(c.var.account.id, c.req.param("id"), emailIn(body), role);
    // Only the expiry goes back to the inviter; the invite link is not part of this reply.
    return c.json({ expires_at: expiresAt });
  });

  // Both invite routes go through here. The token carries nothing but an id, so space, role and
  // inviter come from the stored invitation as it is now, and a readable token whose invitation is
  // gone still gives 404.
  function invitationOf(token: string) {
    const link = tokens.read<{ id: string }>("space-invite", token);
    // This test has to come first: "expired" is a truthy string, so the lookup below would
    // otherwise run with an undefined id.
    if (link === "expired") throw refuse(410, "invite_expired", "This invite has expired.");
    const invitation = link && invitations.find(link.id);
    if (!invitation) throw refuse(404, "not_found", "This invite is no longer valid.");
    return invitation;
  }

  open.get("/v1/invites/:token", (c) => {
    const { spaceId, role, inviterId, expiresAt } = invitationOf(c.req.param("token"));
    // The visitor has no account in this route, so the space is read with the inviter's access.
    const space = members.admit(inviterId, spaceId, "read");
    const inviter = accounts.get(inviterId);
    // Without a name, the page gets only the part of the inviter's email before the @, never the
    // whole of it.
    return c.json({
      space_name: space.name,
      space_type: space.type,
      ...(inviter.name ? { inviter_name: inviter.name } : { inviter_handle: inviter.email.split("@")[0] }),
      role,
      expires_at: expiresAt,
    });
  });

  signedIn.post("/v1/invites/:token/accept", (c) => {
    const invitation = invitationOf(c.req.param("token"));
    invitations.accept(invitation, c.var.account.id);
    return c.json({ space_id: invitation.spaceId });
  });

  return { open, signedIn };
};
export default createSpaceRoutes;
