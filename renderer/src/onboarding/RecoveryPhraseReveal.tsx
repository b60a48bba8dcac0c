/** Shows the 24 words, lets the user hold to confirm that they are written down, and checks three of them. */

import { type FormEvent, useState } from "react";
import { Button, HoldButton, LinkButton, TextField } from "#ui/index.ts";
import { useStepFocus } from "../lib/focus.ts";
import {
  HOLD_TO_CONFIRM_MS,
  isCompletePhrase,
  pickVerifyPositions,
  sameWord,
  VERIFY_WORD_COUNT,
} from "./recoveryPhrase.ts";

interface RecoveryPhraseRevealInput {
  phraseWords: readonly string[];
  onConfirmed(): void;
  onRetry(): void;
  /**
   * Without this, the failure screen offers only the retry.
   */
  onDiscard?: () => void;
  onClose?: () => void;
  /** Asks for the hold and the check of three words. */
  verify?: boolean;
  /** The phrase can be shown again, so the warning doesn't say otherwise. */
  shownAgainLater?: boolean;
}

/**
 * Shows one of three screens: a failure if the phrase is incomplete, the check of the words, or
 * the words themselves. `onConfirmed` is reached only through the check, so with `verify` off
 * nothing here confirms the phrase, and `onClose` is the way out.
 */
export function RecoveryPhraseReveal(input: RecoveryPhraseRevealInput) {
  const { phraseWords, verify = true, shownAgainLater = false } = input;
  const Heading = shownAgainLater ? "h2" : "h1";
  // Holds the very array the check was started for, together with the drawn positions. Positions
  // are drawn anew at each hold, so going back to the words and holding again may ask for others.
  const [checking, setChecking] = useState<{ words: readonly string[]; positions: number[] }>();
  // The ref sits on the list of words only. The word check puts the focus in its first field by
  // itself.
  const ceremony = useStepFocus<HTMLDivElement>(checking === undefined);

  // Comes before the other screens, so that both can count on 24 words that aren't blank. An empty
  // array, 23 words or one blank word all end here.
  if (!isCompletePhrase(phraseWords))
    return (
      <div className="phrase-ceremony">
        <Heading className="moment">Your recovery phrase could not be shown</Heading>
        <p className="lead" role="alert">
          This device did not receive the complete 24-word recovery phrase. Retry the secure reveal before
          continuing; this identity will stay in setup until the phrase is confirmed.
        </p>
        <div className="row">
          <Button variant="primary" onClick={input.onRetry}>
            Retry secure reveal
          </Button>
          {input.onDiscard && <Button onClick={input.onDiscard}>Discard this identity and start over</Button>}
        </div>
      </div>
    );

  // Compares the arrays by identity, not by content. If a new reveal hands in another array, even
  // with the same words, the old check is dropped and the list is shown again.
  if (checking?.words === phraseWords)
    return (
      <WordCheck
        heading={Heading}
        words={phraseWords}
        positions={checking.positions}
        onConfirmed={input.onConfirmed}
        onBack={() => setChecking(undefined)}
      />
    );

  return (
    <div ref={ceremony} className="phrase-ceremony">
      <header>
        <Heading className="moment">Your recovery phrase</Heading>
        <p className="lead">
          There is no password reset. This phrase is the only way back into this identity. Write it down
          somewhere safe{shownAgainLater ? "." : " — it will never be shown again."}
        </p>
      </header>
      <ol className="phrase plate">
        {phraseWords.map((word, position) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a phrase may hold a word twice
          <li key={position}>{word}</li>
        ))}
      </ol>
      <div className="row">
        {verify && (
          <HoldButton
            holdMs={HOLD_TO_CONFIRM_MS}
            onHeld={() =>
              setChecking({
                words: phraseWords,
                positions: pickVerifyPositions(VERIFY_WORD_COUNT, phraseWords.length),
              })
            }
          >
            Hold to confirm I wrote it down
          </HoldButton>
        )}
        {input.onClose && <LinkButton onClick={input.onClose}>Close</LinkButton>}
      </div>
    </div>
  );
}

/**
 * Asks for the words at the given positions. Going back unmounts it, so what was typed is gone,
 * while a wrong answer leaves the fields filled for correction.
 */
function WordCheck({
  heading: Heading,
  words,
  positions,
  onConfirmed,
  onBack,
}: {
  heading: "h1" | "h2";
  words: readonly string[];
  positions: readonly number[];
  onConfirmed(): void;
  onBack(): void;
}) {
  // Keyed by the position in the phrase, not by the field's place. An untouched field has no
  // entry, counts as an empty text and so can't match a word.
  const [answers, setAnswers] = useState<Record<number, string>>({});
  const [error, setError] = useState("");

  const check = (event: FormEvent) => {
    // Without this the browser would submit the form and load the page anew.
    event.preventDefault();
    // `sameWord` ignores capitals, accents and punctuation, so "Dial." passes for "dial". All
    // positions must match, and the message doesn't tell which one failed.
    const matches = positions.every((position) => sameWord(answers[position], words[position]));
    setError(matches ? "" : "That does not match your recovery phrase. Check each word and try again.");
    if (matches) onConfirmed();
  };

  // Positions count from zero and labels from one: positions 2, 10 and 21 ask for words 3, 11 and
  // 22.
  return (
    <form className="phrase-ceremony" onSubmit={check}>
      <header>
        <Heading className="moment">Confirm you wrote it down</Heading>
        <p className="lead">Type the three words below exactly as you wrote them down.</p>
      </header>
      <div className="phrase-check">
        {positions.map((position, index) => (
          <TextField
            key={position}
            label={`Word ${position + 1}`}
            face="code"
            autoComplete="off"
            autoCapitalize="off"
            spellCheck={false}
            autoFocus={index === 0}
            value={answers[position] ?? ""}
            onChange={(event) => setAnswers((before) => ({ ...before, [position]: event.target.value }))}
          />
        ))}
      </div>
      {error && (
        <p className="field__error" role="alert">
          {error}
        </p>
      )}
      <div className="row">
        <Button type="submit" variant="primary">
          Confirm
        </Button>
        <LinkButton onClick={onBack}>Show the words again</LinkButton>
      </div>
    </form>
  );
}
