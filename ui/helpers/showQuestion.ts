/** Of the view's height. Of a longer question, such as a pasted text, the end stays in sight with the answer below. */
const LONGEST_QUESTION = 0.4;

/** Scrolls a chat so that the reader sees the question, and its answer from the beginning. */
export function showQuestion(view: Element, question: Element | undefined): void {
  if (!question) return;
  const room = view.clientHeight * LONGEST_QUESTION;
  if (question.clientHeight <= room) question.scrollIntoView?.({ block: "start" });
  else view.scrollTop += question.getBoundingClientRect().bottom - view.getBoundingClientRect().top - room;
}
