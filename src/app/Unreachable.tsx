/** For a browser that knows nobody, while the service gives no answer. The app opens by itself once it does. */
import { Button } from "#ui/index.ts";
import { tryConnection } from "../lib/api/connection.ts";

export function Unreachable({ isTrying }: { isTrying: boolean }) {
  return (
    <main className="full-notice">
      <h1 className="title">Corvane can't be reached</h1>
      <p className="lead">
        Check your connection. This page goes on by itself as soon as there is an answer.
      </p>
      <Button busy={isTrying && "Trying…"} onClick={tryConnection}>
        Try again
      </Button>
    </main>
  );
}
