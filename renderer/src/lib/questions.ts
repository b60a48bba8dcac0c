/** Questions that hold an action up until the user has answered. Whoever listens shows them. */
export interface Question {
  readonly text: string;
  /** The button that says yes. */
  readonly action: string;
  readonly variant: "danger-now" | "send" | "primary";
  /** Given, a text is asked for, and the field starts with this one. */
  readonly initial?: string;
  /** Null is a no. */
  answer(text: string | null): void;
}

/** While nobody listens, the answer to everything is no. */
const refuse = (question: Question): void => question.answer(null);
let show = refuse;

/** The returned function ends it. */
export function onQuestion(listener: (question: Question) => void): () => void {
  show = listener;
  return () => {
    if (show === listener) show = refuse;
  };
}

/** Whether the user wants it. */
export const confirmed = (
  text: string,
  action: string,
  variant: "danger-now" | "send" = "danger-now",
): Promise<boolean> =>
  new Promise((resolve) => show({ text, action, variant, answer: (answer) => resolve(answer !== null) }));

/** For what lies in the account: deleted here, it is gone everywhere. */
export const GOES_FROM_ACCOUNT =
  " It goes from your account, and so from every computer and browser that is signed in to it.";

/** The text that the user types, or null. */
export const askFor = (text: string, initial = "", action = "Save"): Promise<string | null> =>
  new Promise((resolve) => show({ text, action, variant: "primary", initial, answer: resolve }));
