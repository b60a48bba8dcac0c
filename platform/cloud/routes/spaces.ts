/** Spaces that several people share, and the invitations into them. */
import { randomUUID } from "node:crypto";
import { Hono } from "hono";
import { cutText } from "../../../core/shared/normalise.ts";
import { type Account, emailIn } from "../accounts.ts";
import { bodyOf, type CreateFamily, refuse, type SignedIn, textIn } from "../family.ts";

interface Invite {
  readonly spaceId: string;
  readonly role: string;
  readonly inviterId: string;
  readonly expiresAt: string;
}
interface Space {
  readonly id: string;
  readonly name: string;
  readonly type: string;
  readonly role: string;
}

const MANAGERS = ["parent", "lead", "admin"];
const INVITE_DAYS = 7;

const createSpaceRoutes: CreateFamily = ({ db, accounts, tokens, limits, mailbox, now }) => {
  db.exec(`CREATE TABLE IF NOT EXISTS spaces (
    id TEXT PRIMARY KEY, name TEXT NOT NULL, type TEXT NOT NULL, created_at INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS space_members (
    space_id TEXT NOT NULL REFERENCES spaces ON DELETE CASCADE, account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE,
    role TEXT NOT NULL, joined_at INTEGER NOT NULL, PRIMARY KEY (space_id, account_id)
  ) STRICT`);
  const join = db.prepare("INSERT OR IGNORE INTO space_members VALUES (?, ?, ?, ?)");
  const ofAccount = db.prepare<[string], Space>(
    `SELECT id, name, type, role FROM spaces JOIN space_members ON space_id = id WHERE account_id = ? ORDER BY joined_at`,
  );
  const find = db.prepare<[string], Omit<Space, "role">>("SELECT id, name, type FROM spaces WHERE id = ?");
  const open = new Hono();
  const signedIn = new Hono<SignedIn>();

  signedIn.get("/v1/rooms/spaces", (c) => c.json({ spaces: ofAccount.all(c.var.account.id) }));

  signedIn.post("/v1/rooms/spaces", async (c) => {
    const body = await bodyOf(c);
    const space = {
      id: randomUUID(),
      name: textIn(body, "name", 200).trim(),
      type: cutText(body.type, 64) || "team",
    };
    db.transaction(() => {
      db.prepare("INSERT INTO spaces VALUES (?, ?, ?, ?)").run(space.id, space.name, space.type, now());
      join.run(space.id, c.var.account.id, "admin", now());
    })();
    return c.json({ space: { ...space, role: "admin" } });
  });

  const managed = (account: Account, id: string) => {
    const space = ofAccount.all(account.id).find((space) => space.id === id);
    if (!space) throw refuse(404, "not_found", "Not found.");
    if (!MANAGERS.includes(space.role))
      throw refuse(403, "forbidden", "Only managers of a space invite people.");
    return space;
  };

  signedIn.post("/v1/rooms/spaces/:id/invites", async (c) => {
    const body = await bodyOf(c);
    const { account } = c.var;
    const space = managed(account, c.req.param("id"));
    limits.take(`space invites ${account.id}`, 30, 60);
    const expiresAt = new Date(now() + INVITE_DAYS * 86_400_000).toISOString();
    const invite: Invite = {
      spaceId: space.id,
      role: cutText(body.role, 32) || "member",
      inviterId: account.id,
      expiresAt,
    };
    mailbox.send({
      to: emailIn(body),
      subject: `Join ${space.name} on Corvane`,
      text: `${account.name ?? account.email} invites you to a shared space.`,
      path: `/invite/${tokens.issue("space-invite", invite, { minutes: INVITE_DAYS * 1_440, accountId: account.id })}`,
    });
    return c.json({ expires_at: expiresAt });
  });

  function read(token: string) {
    const invite = tokens.read<Invite>("space-invite", token);
    const space = invite && invite !== "expired" ? find.get(invite.spaceId) : undefined;
    if (!invite) throw refuse(404, "not_found", "This invite is no longer valid.");
    if (invite === "expired" || !space) throw refuse(410, "invite_expired", "This invite has expired.");
    return { ...invite, space };
  }

  open.get("/v1/invites/:token", (c) => {
    const { space, role, inviterId, expiresAt } = read(c.req.param("token"));
    const inviter = accounts.get(inviterId);
    return c.json({
      space_name: space.name,
      space_type: space.type,
      ...(inviter.name ? { inviter_name: inviter.name } : { inviter_handle: inviter.email.split("@")[0] }),
      role,
      expires_at: expiresAt,
    });
  });

  signedIn.post("/v1/invites/:token/accept", (c) => {
    const token = c.req.param("token");
    const { space, role } = read(token);
    join.run(space.id, c.var.account.id, role, now());
    tokens.spend(token);
    return c.json({ space_id: space.id });
  });

  return { open, signedIn, exportOf: ({ id }) => ({ spaces: ofAccount.all(id) }) };
};
export default createSpaceRoutes;
