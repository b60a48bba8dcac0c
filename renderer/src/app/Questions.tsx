/** Shows the question that an action waits for, over everything else. */
import { type FormEvent, useEffect, useId, useRef, useState } from "react";
import { Button, Dialog } from "#ui/index.ts";
import { onQuestion, type Question } from "../lib/questions.ts";

export function Questions() {
  const [question, setQuestion] = useState<Question>();
  const [typed, setTyped] = useState("");
  const open = useRef<Question>(undefined);
  const formId = useId();

  const settle = (given: string | null) => {
    const settled = open.current;
    open.current = undefined;
    setQuestion(undefined);
    settled?.answer(given);
  };
  useEffect(
    () =>
      onQuestion((next) => {
        open.current?.answer(null);
        open.current = next;
        setQuestion(next);
        setTyped(next.initial ?? "");
      }),
    [],
  );

  if (!question) return null;
  const { text, action, variant, initial } = question;
  // The first sentence asks; what follows says what the answer means.
  const [asked = text, ...rest] = text.split(/(?<=\?) /);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    settle(typed);
  };

  return (
    <Dialog
      open
      onOpenChange={() => settle(null)}
      size="sm"
      title={asked}
      description={rest.join(" ")}
      closeLabel="Close"
      foot={
        <>
          <Button onClick={() => settle(null)}>Cancel</Button>
          {/* The second click of a double click on what asks lands here, and must not answer. */}
          <Button
            type="submit"
            form={formId}
            variant={variant}
            onClick={(event) => event.detail > 1 && event.preventDefault()}
          >
            {action}
          </Button>
        </>
      }
    >
      <form id={formId} onSubmit={submit}>
        {initial !== undefined && (
          <input
            className="input input--hand"
            aria-label={asked}
            autoComplete="off"
            value={typed}
            onChange={(event) => setTyped(event.target.value)}
          />
        )}
      </form>
    </Dialog>
  );
}
