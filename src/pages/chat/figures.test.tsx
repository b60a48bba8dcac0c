/** The figure under an answer is all that was paid for it, whatever happened on its way: as Usage has it, and History. */
import { cleanup, screen, waitFor } from "@testing-library/react";
import { expect, test, vi } from "vitest";
import { formatFixedUsd } from "#common/figures.ts";
import type { Answer } from "#node/vendors/testing/testVendors.ts";
import { renderPage } from "#tests/testService.tsx";
import ConversationView from "../history/ConversationView.tsx";
import { chat, openBeforeEach, press } from "./testing/chatSteps.ts";

openBeforeEach();

/**
 * The two endings that fall short of an answer. HALF leaves some text behind, DECLINED leaves
 * none.
 */
const HALF = { text: "In the year ", ending: "break" } as const;
const DECLINED = { text: "", ending: "filtered" } as const;
/**
 * The score of 90 is what the verification case later looks for on the page, as "90%".
 */
const REVIEW = '{"verdict": "high", "score": 90}';
/**
 * Leaves the page and comes back to the same thread. The address is worked out first, while the
 * page that holds the thread is still there.
 */
const reopen = async () => {
  const at = `?thread=${await chat.thread()}`;
  cleanup();
  chat.open(at);
};

/** Once its vendor has been asked. */
function loseNextStream(): void {
  // Wraps the mocked fetch that is in place when this runs, so the test's service still answers.
  // Only the body of one reply is tampered with.
  const fetching = vi.mocked(globalThis.fetch);
  const send = fetching.getMockImplementation() as typeof fetch;
  fetching.mockImplementation(async (input, init) => {
    const reply = await send(input, init);
    if (!String(input).endsWith("/v1/orchestrate")) return reply;
    // The earlier mock returns as soon as one orchestrate reply has come. The line is lost once,
    // and the Retry that follows gets through whole.
    fetching.mockImplementation(send);
    const lost = new TransformStream<Uint8Array, Uint8Array>({
      async transform(piece, controller) {
        controller.enqueue(piece);
        // Pieces reach the page unchanged up to and including the one that mentions "generate".
        // Each piece is searched alone, so the word has to arrive in one piece to be noticed.
        if (!new TextDecoder().decode(piece).includes('"generate"')) return;
        // Without this wait the stream could fail before the vendor was asked, and the count of
        // questions would no longer fit the list of answers.
        await waitFor(() => expect(chat.vendors.questions).toHaveLength(1));
        controller.error(new TypeError("network error"));
      },
    });
    // The old reply serves as the init, so status and headers stay as they were and only the body
    // is replaced.
    return new Response(reply.body?.pipeThrough(lost), reply);
  });
}

/**
 * One case of the test. The answers are queued in order, one for each question a vendor is asked.
 * What has to be set before the page opens goes in before, and what the user does after asking
 * goes in next.
 */
interface Road {
  readonly answers: readonly Answer[];
  before?(): void;
  next?(): Promise<unknown>;
}

/**
 * The keys become the names of the tests. In each case the page has to end up showing a text that
 * ends in "1850.", because the shared test waits for it.
 */
const ROADS: Record<string, Road> = {
  "an answer": { answers: ["In 1850."] },
  "a try that failed": { answers: [DECLINED, "In 1850."], next: () => press("Retry") },
  "two tries that failed": {
    answers: [DECLINED, DECLINED, "In 1850."],
    async next() {
      await press("Retry");
      // The second press must follow the second try, so it waits until the vendor has had two
      // questions.
      await waitFor(() => expect(chat.vendors.questions).toHaveLength(2));
      await press("Retry");
    },
  },
  "a line that is lost before the first word": {
    answers: [{ text: "", ending: "stall" }, "In 1850."],
    before: loseNextStream,
    async next() {
      await chat.settle();
      await press("Retry");
    },
  },
  "half an answer": { answers: [HALF, "In 1850."], next: () => press("Retry") },
  "half an answer, and a try that failed": {
    answers: [HALF, DECLINED, "In 1850."],
    async next() {
      await press("Retry");
      await waitFor(() => expect(chat.vendors.questions).toHaveLength(2));
      await press("Retry");
    },
  },
  "half an answer of an earlier visit": {
    answers: [HALF, "In 1850."],
    async next() {
      // The thread is read back on the next visit, so both question and half answer have to be
      // stored before the page goes.
      await waitFor(async () => expect(await chat.stored()).toHaveLength(2));
      await reopen();
      await press("Retry");
    },
  },
  "a rewording that was cut off": {
    answers: [{ text: "When did", ending: "length" }, "In 1850."],
    // With this setting the first queued answer goes to the rewording and the second to the
    // question itself. One ask thus uses up both, and no further step is needed.
    before: () => localStorage.setItem("dw_rephrase_mode", "full"),
  },
  "a check of the service that is made again": {
    answers: ["In 1850.", REVIEW, REVIEW],
    // The first REVIEW answers the check that follows the answer, the second the check that is run
    // again: three questions in all.
    before: () => localStorage.setItem("dw_verification_prefs", '{"verify_level":"full"}'),
    async next() {
      await press(/90%/);
      await press("Re-run verification");
    },
  },
  "a rewrite that failed": {
    answers: ["In 1850.", DECLINED, "1850."],
    async next() {
      await press("Rewrite ⤺");
      await press("Shorter");
      await screen.findByText(/^~\d+ in/);
      await press("Rewrite");
      // Waits for the refusal to show, so that the second Rewrite is a new try after the failed
      // one.
      await screen.findByText(/declined to answer/);
      await press("Rewrite");
    },
  },
  "a rewrite": {
    answers: ["In 1850.", "1850."],
    async next() {
      await press("Rewrite ⤺");
      await press("Shorter");
      await screen.findByText(/^~\d+ in/);
      await press("Rewrite");
    },
  },
};

// Compares three places: the sum of the calls the service recorded, the usage stored with the
// synced answer, and the figure that the history page shows.
test.each(Object.entries(ROADS))("%s", async (_, { answers, before, next }) => {
  chat.vendors.answerNext(...answers);
  before?.();
  chat.open();
  await chat.ask("When did the tower open?");
  await next?.();
  await waitFor(() => expect(chat.vendors.questions).toHaveLength(answers.length));
  await screen.findAllByText(/1850\.$/);
  const id = await chat.thread();
  // Sync lags behind the page, so everything is read afresh on each round, the sum included, until
  // both sides agree.
  await waitFor(async () => {
    const spent = chat.cloud.db.prepare("SELECT sum(cost_usd) FROM calls").pluck().get() as number;
    const { body } = await chat.account.get(`/v1/sync/conversation/${id}`);
    const { messages } = JSON.parse(body.blob);
    // One question and one answer, however many tries it took: a retry must not leave a message of
    // its own.
    expect(messages).toHaveLength(2);
    // Eight digits let the two differ by less than 0.000000005 dollars, which leaves room for
    // floating-point sums.
    expect(messages[1].usage.cost_usd).toBeCloseTo(spent, 8);
  });
  const spent = chat.cloud.db.prepare("SELECT sum(cost_usd) FROM calls").pluck().get() as number;
  cleanup();
  renderPage(<ConversationView />, { at: `/app/chats/${id}`, path: "/app/chats/:id" });
  // The dollar sign and the point are escaped, so "$0.01" is searched for as "\$0\.01". Unescaped,
  // the dollar sign would stand for the end of the text and nothing would match.
  await screen.findByText(new RegExp(`~${formatFixedUsd(spent).replace(/[$.]/g, "\\$&")}`));
});
