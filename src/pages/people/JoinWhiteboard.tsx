/** Redeems a whiteboard's invite link, and opens the board. */
import { Link, Navigate, useParams } from "react-router";
import { LoadingState, useLoad } from "#ui/index.ts";
import { joinWhiteboard } from "./whiteboards/api.ts";

export default function JoinWhiteboard() {
  const { token = "" } = useParams();
  // The load itself redeems the invite and yields the board's id. Keyed by the token, so another
  // link is a load of its own.
  const { data: id, error } = useLoad(() => joinWhiteboard(token), { key: token });
  // `replace` keeps the invite link out of the history; otherwise Back would return here and
  // redeem it again.
  if (id) return <Navigate to={`/app/whiteboard/${id}`} replace />;
  if (!error) return <LoadingState label="Joining the whiteboard…" />;
  return (
    <main className="full-notice">
      <h1 className="title">Could not join the whiteboard</h1>
      <p className="lead" role="alert">
        {error.message}
      </p>
      <Link className="button" to="/app/whiteboards">
        Your whiteboards
      </Link>
    </main>
  );
}
