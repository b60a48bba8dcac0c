/** Shows an invitation to a space, and accepts it. */
import { Link2 } from "lucide-react";
import { useEffect, useState } from "react";
import { Link, useNavigate, useParams } from "react-router";
import { Button, DescriptionList, LoadingState } from "#ui/index.ts";
import { EntryIcon, EntryPage } from "../../components/EntryPage.tsx";
import { failureStatus, failureText } from "../../lib/api/errors.ts";
import { authStore } from "../../lib/stores/auth.ts";
import { acceptInvite, loadInvite, type SpaceInvite } from "./api.ts";
import { useScrubbedToken } from "./useScrubbedToken.ts";

const JOINED_SHOWN_MS = 1500;

const INVITE_ROLE_LABELS: Readonly<Record<string, string>> = {
  parent: "Parent",
  lead: "Lead",
  admin: "Admin",
  project_admin: "Project Admin",
  member: "Member",
  viewer: "Viewer",
  guest: "Guest",
};

/**
 * The invitation exists only while it can be shown or accepted, and a text only after a failure,
 * so the page has to test the name before it reads either.
 */
type State =
  | { name: "loading" | "done" }
  | { name: "ready" | "accepting"; invite: SpaceInvite }
  | { name: "gone" | "error"; text: string };

/**
 * The match takes in the blank before a letter, which upper-casing leaves as it is: "shared space"
 * becomes "Shared Space".
 */
const capitalised = (text: string) => text.replace(/(^|\s)\S/g, (first) => first.toUpperCase());

export function InviteAcceptPage() {
  const navigate = useNavigate();
  const token = useScrubbedToken(useParams().token, "/invite");
  const isLoggedIn = authStore((state) => state.isLoggedIn);
  const [state, setState] = useState<State>({ name: "loading" });

  // Runs again if the token changes. Without a token no request is made, and the page shows the
  // error together with a hint to open the link in the mail once more.
  useEffect(() => {
    const load = async () => {
      if (!token) return setState({ name: "error", text: "Invalid invite link." });
      try {
        const invite = await loadInvite(token);
        if (invite) setState({ name: "ready", invite });
      } catch (failure) {
        const status = failureStatus(failure);
        // The service's answers 404 and 410 mean that the invitation itself is no longer there,
        // while other failures count as errors in loading it. Both states carry a text and are
        // drawn by the same block below.
        if (status === 410 || status === 404) {
          setState({ name: "gone", text: failureText(failure, "This invite is no longer valid.") });
        } else {
          setState({ name: "error", text: failureText(failure, "Failed to load invite.") });
        }
      }
    };
    void load();
  }, [token]);

  // The token is encoded twice, once as a part of the path and once more with the whole path as a
  // query value. A token "a/b" gives "/invite/a%2Fb" and then "?next=%2Finvite%2Fa%252Fb", so
  // reading the query once gives back the correct path.
  const backHere = `?next=${encodeURIComponent(`/invite/${encodeURIComponent(token)}`)}`;
  // Someone who is not signed in is sent to the login page first, and nothing is accepted on the
  // way. The path in "next" leads back here, where the button has to be pressed again.
  const accept = async (invite: SpaceInvite) => {
    if (!isLoggedIn) {
      void navigate(`/login${backHere}`);
      return;
    }
    // The invitation is handed on with the new state, so its facts stay on the page while the
    // button shows that it is busy.
    setState({ name: "accepting", invite });
    try {
      await acceptInvite(token);
      setState({ name: "done" });
      // Leaves the word of success readable for a second and a half before the page changes.
      setTimeout(() => navigate("/app/rooms"), JOINED_SHOWN_MS);
    } catch (failure) {
      // This replaces the state that held the invitation, so its facts and the accept button go
      // away and the message stands with a way to the app.
      setState({ name: "error", text: failureText(failure, "Failed to accept invite.") });
    }
  };

  return (
    <EntryPage>
      <EntryIcon of={Link2} />
      <h1 className="title">Space Invite</h1>
      {state.name === "loading" && <LoadingState label="Loading invite…" />}
      {state.name === "done" && <p role="status">Joined! Redirecting…</p>}
      {(state.name === "gone" || state.name === "error") && (
        <>
          <p className="lead" role="alert">
            {state.text}
          </p>
          {!token && <p className="note">After a reload, open the link in your mail once more.</p>}
          <Button onClick={() => navigate("/app")}>Go to app</Button>
        </>
      )}
      {(state.name === "ready" || state.name === "accepting") && (
        <>
          <InviteFacts invite={state.invite} />
          {state.invite.is_team && (
            <p className="note">
              A team's settings hold for all of your chats, and so can its owner's rules: its administrators
              can be told that one has matched. Where you have no vendor key of your own, or a rule leaves out
              its vendor, the team's keys answer before the service's. So they do for routines, agents and
              programs, unless you let the service keep your key for these. Whoever they belong to can read
              these questions at the vendor, with the memory that goes along.
            </p>
          )}
          <div className="entry__form">
            <Button
              variant="send"
              busy={state.name === "accepting" && "Joining…"}
              onClick={() => accept(state.invite)}
            >
              {isLoggedIn ? "Accept invite" : "Sign in to accept"}
            </Button>
          </div>
          {!isLoggedIn && (
            <p className="entry__after note">
              You'll be redirected to sign in first. New here?{" "}
              <Link to={`/register${backHere}`}>Create your account</Link>
            </p>
          )}
        </>
      )}
    </EntryPage>
  );
}

function InviteFacts({ invite }: { invite: SpaceInvite }) {
  // A role without a label is shown as the service names it. Object.hasOwn keeps a role such as
  // "constructor" from finding a property that each object inherits. An invitation without an end
  // passes null in place of the pair, and a missing type becomes an empty text, since capitalised
  // needs a string.
  const { space_name, space_type, inviter_name, role, expires_at } = invite;
  return (
    <DescriptionList
      pairs={[
        ["Space", space_name],
        ["Type", capitalised(space_type ?? "")],
        ["Invited by", inviter_name],
        ["Your role", Object.hasOwn(INVITE_ROLE_LABELS, role) ? INVITE_ROLE_LABELS[role] : role],
        expires_at ? ["Expires", new Date(expires_at).toLocaleDateString()] : null,
      ]}
    />
  );
}
