/** One team: its members, and for those who run it the invitations. */

import type { FormEvent } from "react";
import { LOCAL_MAILS_LINK } from "#common/localMails.ts";
import { requireOthers } from "#common/people/requireOthers.ts";
import { pluralize } from "#common/text.ts";
import { Badge, Button } from "#ui/index.ts";
import { ACCOUNT_UNREACHABLE, accountBridge, teamsBridge } from "../../lib/bridge/index.ts";
import { askFor, confirmed } from "../../lib/questions.ts";
import { useKept } from "../../lib/useKept.ts";
import type { Act, Team } from "./usePeople.ts";

/**
 * Used for the team view and for its invitations, which get the same three values passed on.
 */
interface TeamDetailInput {
  team: Team;
  /**
   * Empty when nothing is running. Any other value disables the buttons, and “invite”, the key
   * under which an invitation is sent, also changes the label of the send button.
   */
  busy: string;
  onAct: Act;
}

/** What is asked before a removal, and the button that says yes. */
type Asked = readonly [question: string, action: string];

/**
 * Asked when the team has a single member, because that removal ends the team itself and not just
 * a membership.
 */
const DELETING: Asked = [
  "You are the only member. Without you the team is deleted, with its rooms, whiteboards and projects. Delete it?",
  "Delete the team",
];
/**
 * Asked when the row is the user's own, so it speaks of what the user will lose.
 */
const LEAVING: Asked = [
  "Leave this team? Its rooms, projects and shared keys are then closed to you, and so are whiteboards and groups of members with whom you share no other team or space. A vendor key that you have entered for the team stays, at your cost.",
  "Leave the team",
];
/**
 * Asked for somebody else's row, and also whenever the user's own email is not known.
 */
const REMOVING: Asked = [
  "Remove this member from the team, from your own whiteboards, and from whiteboards and groups of members with whom they share no other team or space? Their account stays, and so does a vendor key that they have entered for the team, at their cost.",
  "Remove",
];

/**
 * Picks the wording by what the removal will do. The member count is checked first: for a team of
 * one the answer is settled without asking for the account status.
 */
async function chooseQuestion({ members }: Team, { email }: Team["members"][number]): Promise<Asked> {
  if (members.length === 1) return DELETING;
  // A failed status request must not block the removal, so a fixed status takes its place.
  const { user } = await accountBridge.getStatus().catch(() => ACCOUNT_UNREACHABLE);
  // Rows are matched by email. A member without one is never taken for the user, since two empty
  // emails would otherwise count as the same person. A missing user matches nobody and leads to
  // the removal wording.
  return email !== "" && email === user?.email ? LEAVING : REMOVING;
}

export function TeamDetail({ team, busy, onAct }: TeamDetailInput) {
  const { id, name, role, members } = team;
  // Decides whether the buttons for renaming and removing and the whole invitations section are
  // shown. Other roles see the members only.
  const runsIt = role === "admin";

  const rename = async () => {
    const next = await askFor("Team name", name);
    // Cancelled, empty and unchanged names all end here without a request.
    if (next && next !== name) void onAct("team-update", () => teamsBridge.update(id, next));
  };
  const remove = async (member: Team["members"][number]) => {
    // The question is chosen before it is put, and its two parts become the text and the button
    // label. Only a yes reaches onAct.
    if (await confirmed(...(await chooseQuestion(team, member))))
      void onAct("remove", async () => {
        // The list on the screen may be old by the time the user says yes. With two members shown,
        // the other may have left meanwhile, and the user agreed to a removal, not to the end of
        // the team. So the members are fetched again and checked first, and if the check throws,
        // the removal below is not reached. With one member shown, deletion is what was confirmed,
        // and the check is skipped.
        if (members.length > 1) requireOthers((await teamsBridge.get(id)).team.members, "team");
        await teamsBridge.removeMember(id, member.id);
      });
  };

  return (
    <>
      <header className="record-head">
        <p className="note">{team.teamType} workspace</p>
        <h2 className="title">{name}</h2>
        <p className="note">
          {pluralize(members.length, "member")} · your role: {role}
        </p>
        <div className="record-head__actions">
          <Badge>Authenticated</Badge>
          {runsIt && (
            <Button small disabled={busy !== ""} onClick={rename}>
              Rename
            </Button>
          )}
        </div>
      </header>
      <section className="team-members">
        <h3 className="heading">People with access</h3>
        {members.length === 0 && <p>No members are visible yet.</p>}
        <ul className="ruled-list">
          {members.map((member) => (
            <li key={member.id}>
              <div>
                <strong>{member.displayName || member.email || "Account member"}</strong>
                <small>{[member.email, member.role].filter(Boolean).join(" · ")}</small>
              </div>
              {runsIt && (
                <Button
                  variant="quiet"
                  small
                  aria-description={member.displayName || member.email}
                  disabled={busy !== ""}
                  onClick={() => remove(member)}
                >
                  Remove
                </Button>
              )}
            </li>
          ))}
        </ul>
      </section>
      {runsIt && <Invitations team={team} busy={busy} onAct={onAct} />}
    </>
  );
}

/**
 * The form and the pending invitations of one team. The parent renders it for admins only; there
 * is no role check in here.
 */
function Invitations({ team: { id, invites }, busy, onAct }: TeamDetailInput) {
  // The team's id is part of the name under which the draft is kept, so an address typed for one
  // team does not turn up in the form of another.
  const [email, setEmail] = useKept<string>(`invitation to ${id}`, "");
  const invite = (event: FormEvent) => {
    // Without this the browser would submit the form itself and reload the page.
    event.preventDefault();
    void onAct("invite", async () => {
      // If this fails, the next line is not reached, and the address stays in the field for
      // another try.
      await teamsBridge.invite(id, email);
      // The field stays editable while the invitation is sent. It is emptied only if it still
      // holds the address that was submitted; when the user has begun to type the next one, that
      // text is kept.
      setEmail((now) => (now === email ? "" : now));
    });
  };

  return (
    <section className="team-invites" aria-label="Invitations">
      <h3 className="heading">Invite someone with a Corvane account</h3>
      <form onSubmit={invite}>
        <input
          className="input"
          aria-label="Invite email"
          type="email"
          required
          maxLength={320}
          placeholder="name@company.example"
          value={email}
          onChange={(event) => setEmail(event.target.value)}
        />
        <Button type="submit" variant="send" disabled={busy !== ""}>
          {busy === "invite" ? "Sending…" : "Send invite"}
        </Button>
      </form>
      {invites.length > 0 && (
        <p className="note">
          A service without a mail server sends none. If yours runs on this computer,{" "}
          <a href={LOCAL_MAILS_LINK} target="_blank" rel="noreferrer">
            open its mails
          </a>{" "}
          to pass an invitation on. Nobody elsewhere can open it until that service has a public address: its
          guide for operators, docs/operating.md, says how it gets one.
        </p>
      )}
      <ul className="ruled-list">
        {invites.map((pending) => (
          <li key={pending.id}>
            <div>
              <strong>{pending.email}</strong>
              <small>
                {pending.role} · {pending.status}
              </small>
            </div>
            <Button
              variant="quiet"
              small
              disabled={busy !== ""}
              onClick={() => void onAct("revoke", () => teamsBridge.revokeInvite(id, pending.id))}
            >
              Revoke
            </Button>
          </li>
        ))}
      </ul>
    </section>
  );
}
