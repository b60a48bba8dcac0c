/** Questions as strangers ask them, with their typing mistakes, and the article that must answer each. */
import { expect, onTestFinished, test, vi } from "vitest";
import { DIMENSIONS } from "#node/recall/vectors.ts";
import { startTestCloud } from "../../testing/testCloud.ts";
import { createDocsChat } from "./docsChat.ts";
import { countMistakes } from "./spelling.ts";

/** Several articles can answer a question rightly. */
const QUESTIONS: readonly (readonly [question: string, ...articles: string[]])[] = [
  ["how do i chnage my pasword", "settings-account-security"],
  ["Why did that message cost 12 cents?", "page-billing", "your-analytics", "page-chat", "byok-setup"],
  ["Somebody else is using my account", "settings-account-security", "page-activity"],
  ["What does Simple under my name mean?", "settings-overview", "quick-start"],
  ["Can two of us work on the same document?", "team-admin"],
  ["where can i see waht i payed", "page-billing", "your-analytics"],
  ["how do i delte a converstaion", "page-history"],
  ["I want to leave and take everything with me", "settings-data-sync", "settings-account-security"],
  ["My son is nine, can he use this?", "family-controls"],
  ["It answers in English but I wrote in German", "faq", "getting-better-answers", "settings-behavior"],
  ["Do you train your models with what I type?", "faq", "where-your-data-lives"],
  ["My laptop was stolen, what now?", "settings-account-security", "page-activity"],
  ["How do I make the text bigger?", "customizing-look"],
  ["too bright at night", "customizing-look"],
  ["Can I talk instead of typing?", "page-chat"],
  ["I lost my phone with the codes", "settings-account-security", "common-issues"],
  ["What is the cheapest way to use this?", "page-billing", "faq", "picking-your-ais", "byok-setup"],
  ["How can I stop emails from you?", "settings-notifications"],
  ["don't wake me up at night with messages", "settings-notifications"],
  ["It forgot what I told it yesterday", "how-dw-learns", "settings-context", "common-issues"],
  ["It thinks I live in Paris but I moved", "how-dw-learns", "settings-context"],
  ["Does it work on a plane without wifi?", "common-issues", "picking-your-ais", "faq", "tray-app"],
  ["How do I get my old Claude chats in here?", "migration", "page-import"],
  [
    "Why are there strange brackets like [PERSON_001] in my text?",
    "what-dw-redacts",
    "settings-privacy-redaction",
  ],
  ["Can I make it answer shorter every time?", "getting-better-answers", "settings-behavior"],
  ["Which of these AIs is the best for writing code?", "picking-your-ais", "page-benchmarks"],
  ["Can I run it every morning by itself?", "page-routines"],
  ["remind me of the news each day at 8", "page-routines"],
  ["How do I add someone to my team?", "team-admin"],
  ["a coworker left, how do I throw him out", "team-admin"],
  ["What can my manager see?", "where-your-data-lives", "team-admin"],
  ["Is my medical information safe here?", "where-your-data-lives", "what-dw-redacts"],
  ["Can I use it from Python?", "api-webhooks", "settings-developer"],
  ["how to conect vs code", "vscode-extension"],
  ["Can it read a PDF?", "page-chat", "getting-better-answers", "picking-your-ais"],
  ["it says budget exceeded", "page-billing", "common-issues"],
  ["The answer stopped in the middle", "common-issues", "page-chat"],
  ["What does the token number mean?", "your-analytics", "page-chat", "page-billing", "faq"],
  ["Where do I get an OpenAI key?", "byok-setup", "quick-start"],
  ["my key doesnt work", "byok-setup", "common-issues"],
  ["Does it cost extra to ask three models?", "picking-your-ais", "faq"],
  ["Can I have it sound like a pirate?", "page-chat", "getting-better-answers"],
  ["make it talk like a teacher", "page-chat", "getting-better-answers"],
  ["I never got the confirmation mail", "common-issues"],
  ["how do i log in with google", "settings-account-security"],
  ["Can I undo a deleted chat?", "page-history", "where-your-data-lives", "settings-data-sync"],
  ["search finds nothing", "page-history", "common-issues"],
  ["Is there an app for Android?", "faq"],
  ["How do I install the desktop thing?", "tray-app"],
  ["Can the government read my chats?", "where-your-data-lives"],
  ["where is my data stored", "where-your-data-lives"],
  ["I dont want google to see anything", "picking-your-ais", "where-your-data-lives"],
  ["What is a playbook?", "page-library", "dwp-format"],
  ["How do I publish something I made?", "page-marketplace", "settings-developer"],
  ["are the packs safe to install", "page-marketplace"],
  ["who looked at my account last week", "page-activity", "audit-compliance"],
  ["Can I change the colours?", "customizing-look"],
  ["Can I send a chat to a freind?", "faq", "page-history"],
  ["How do I turn on the second code when signing in?", "settings-account-security"],
  ["Why is it so slow today?", "common-issues"],
  ["i dont trust google, never use them", "picking-your-ais"],
  ["how do i install the thing on windows", "tray-app"],
  ["it stopped halfway trough the sentence", "common-issues"],
  ["how to see what it cost me last week", "page-billing", "your-analytics"],
  ["oh no i pasted my pasword in there", "common-issues"],
  ["block gemini for good", "picking-your-ais"],
  ["I want GPT every time", "picking-your-ais"],
  ["budget resets when?", "page-billing"],
  ["can i have one login for work and one for home", "faq"],
  ["the send button stays grey", "common-issues"],
  ["how to print this", "page-chat"],
  ["sign in with my fingerprint", "settings-account-security"],
];

// Each question goes through the whole docs chat, and the first citation alone decides: a right
// article in second place still counts as misled. Misses are gathered rather than asserted in the
// loop, so that one run shows them together. A change of weights or synonyms that helps one
// question often costs another.
test("strangers' questions lead to the article that answers them", async () => {
  const cloud = startTestCloud();
  // Registered before anything can fail, so the cloud is closed after a failed expectation too.
  onTestFinished(() => cloud.close());
  const { answer } = cloud.use(createDocsChat);
  const misled: string[] = [];
  for (const [question, ...articles] of QUESTIONS) {
    // The empty history makes each question stand alone, without help from the one before. The
    // `undefined` is what the route passes as well when nobody is signed in.
    const { citations } = await answer({ question, history: [] }, undefined, new AbortController().signal);
    // An answer without citations becomes "nothing", which no row lists as an article, so it is
    // counted as misled instead of throwing.
    const slug = citations[0]?.slug ?? "nothing";
    if (!articles.includes(slug)) misled.push(`${question} → ${slug}`);
  }
  // Compared with an empty list rather than by length, so that a failure prints each question
  // beside the article it led to.
  expect(misled).toEqual([]);
});

// Holds the search to `hasLearnedAll`: vectors of half the articles must not count. Otherwise
// passages read early would gain from their meaning, which weighs 3, while those still unread
// would get 0 for it, however well their words fit.
test("what the sentence model has read first doesn't win while it still reads the other articles", async () => {
  // One vector for whatever text is embedded, so by meaning a passage that was read fits any
  // question as well as another does. If meaning counted too early, the words could hardly make up
  // for it.
  const vector = new Int8Array(DIMENSIONS).fill(22);
  // How many headings and asked questions the model still reads before it hangs.
  let left = 100;
  // Urgent calls are the users' questions; they are answered at once and leave `left` alone, as
  // `||` stops before the decrement. Of the calls that learn the articles, 100 get a vector. The
  // next one finds 0, sets `left` to -1 and gets a promise that never settles, so learning stays
  // half done for the rest of the test.
  const embed = async (_: string, { isUrgent = false } = {}) =>
    isUrgent || left-- > 0 ? vector : new Promise<never>(() => {});
  const cloud = startTestCloud({ sentenceModel: { embed, close() {} } });
  onTestFinished(() => cloud.close());
  // The same question stands in the table above with "team-admin" as its one right article, so the
  // words alone are known to lead there.
  const ask = () =>
    cloud
      .use(createDocsChat)
      .answer(
        { question: "a coworker left, how do I throw him out", history: [] },
        undefined,
        new AbortController().signal,
      );
  // The first question starts the learning in the background and doesn't wait for it. Its answer
  // is of no interest here.
  await ask();
  // Below 0 means that the hanging call has been made, so the vectors before it were handed out.
  // Asking sooner could pass merely because few passages had been read.
  await vi.waitFor(() => expect(left).toBeLessThan(0));
  expect((await ask()).citations[0]?.slug).toBe("team-admin");
});

// The first three pairs and "delte" are mistakes from the questions above. Two neighbours swapped,
// as in "chnage", count as one mistake and not as two changed letters; "budget" becomes "gadget"
// by changing b to g and u to a, which makes 2.
test.each([
  ["chnage", "change", 1],
  ["pasword", "password", 1],
  ["converstaion", "conversation", 1],
  ["delte", "delete", 1],
  ["form", "farm", 1],
  ["budget", "gadget", 2],
])("%s and %s differ by %d", (one, other, mistakes) => {
  // The limit of 3 lies above each expected number, so the exact count comes back and not the
  // early "more".
  expect(countMistakes(one, other, 3)).toBe(mistakes);
  // With a limit one too low the result need only exceed it. "pasword" with limit 0 ends at the
  // comparison of lengths, "budget" with limit 1 after its second row, when no cell is below 2.
  expect(countMistakes(one, other, mistakes - 1)).toBeGreaterThan(mistakes - 1);
});
