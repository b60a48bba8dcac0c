/** Asks the user whether a program may use their memory. The program's sign-in leads here, and goes on with the answer. */
import { Plug } from "lucide-react";
import { useSearchParams } from "react-router";
import type { AccessRequest, MemoryRight } from "#common/api/mcp.ts";
import { Button, LoadingState, useAction, useLoad } from "#ui/index.ts";
import { EntryError, EntryIcon, EntryPage } from "../../../components/EntryPage.tsx";
import { failureText } from "../../../lib/api/errors.ts";
import { authStore } from "../../../lib/stores/auth.ts";
import { answerProgram, loadAccessQuestion } from "../api.ts";

/**
 * Shows which program asks for access to the memory, what it could do and where the answer goes,
 * and then sends that answer. The request is taken from the address of the page and is used twice:
 * to load the question, and again with the answer. Either answer ends in a redirect to an address
 * from the server. The record of rights is keyed by the shared type, so a right added there does
 * not compile until it has a text here.
 */
const RIGHTS: Record<MemoryRight, string> = {
  "memory.read": "Search your conversations, sources and memories, and read a summary of your context",
  "memory.write": "Add facts to your memory, and save conversations to your history",
};

export default function ProgramAccess() {
  const [query] = useSearchParams();
  const email = authStore((state) => state.user?.email);
  // The cast only satisfies the compiler: whatever parameters the address carries are passed on as
  // strings, and a repeated one keeps its last value.
  const request = Object.fromEntries(query) as unknown as AccessRequest;
  // The request is a new object on each render, so the query's text serves as the key that
  // identifies the question.
  const { data: question, error } = useLoad(() => loadAccessQuestion(request), { key: query.toString() });
  const answering = useAction();
  // Refusing takes the same path as allowing, because the program waits for an answer in both
  // cases. The browser's own navigation is used since the target can lie outside this app, where
  // the router can't go.
  const answer = (allow: boolean) =>
    answering.run(async () => window.location.assign((await answerProgram(request, allow)).redirect_to));

  // Loading shows only while there is neither question nor error. A failed answer appears above
  // the buttons and leaves the question in place, so the user can try again. Both buttons follow
  // the same busy state, and the bdi element keeps a program name in a right-to-left script from
  // reordering the sentence around it.
  return (
    <EntryPage>
      <EntryIcon of={Plug} />
      {!question && !error && <LoadingState />}
      {error && (
        <>
          <h1 className="title">This program can't be let in</h1>
          <EntryError>
            {failureText(error, "Its request could not be read. Start the connection anew.")}
          </EntryError>
        </>
      )}
      {question && (
        <>
          <h1 className="title">
            Allow <bdi>{question.program}</bdi> to use your memory?
          </h1>
          <p className="lead">It could then:</p>
          <ul className="entry__rights">
            {question.rights.map((right) => (
              <li key={right}>{RIGHTS[right]}</li>
            ))}
          </ul>
          <p className="note">
            What it reads goes on to whoever runs it. Your answer goes to <b>{question.destination}</b>. Allow
            this only if you have just started the connection there.
          </p>
          <p className="entry__after note">
            {email && <>Signed in as {email}. </>}You can end the access at any time, under Advanced, API
            keys. The account menu shows “Advanced” while the advanced features are on.
          </p>
          <EntryError>{answering.error}</EntryError>
          <div className="entry__buttons">
            <Button disabled={answering.busy} onClick={() => answer(false)}>
              Don't allow
            </Button>
            <Button variant="send" busy={answering.busy && "Allowing…"} onClick={() => answer(true)}>
              Allow
            </Button>
          </div>
        </>
      )}
    </EntryPage>
  );
}
