/** For tests: answers the window's questions in the user's place, with a yes, a no or a text. */
import { onQuestion } from "../src/lib/questions.ts";

export const answerQuestions = (reply: (text: string) => string | boolean | null | undefined) =>
  onQuestion(({ text, answer }) => {
    const said = reply(text);
    answer(typeof said === "string" ? said : said ? "" : null);
  });
