/*
 * Uploads conversations whose answer carries a memory's title and snippet, runs the clean-up task
 * by hand, and reads the account export to see that the question and the memory's id remain while
 * its words are gone.
 */
import { expect, onTestFinished, test } from "vitest";
import { uploadConversation } from "../../areas/history/testing/conversations.ts";
import { register, startTestCloud } from "../../testing/testCloud.ts";
import { createScheduler } from "../scheduler.ts";

test("answers that were saved with the words of a memory keep its id alone", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const ada = await register(cloud, "ada@example.org");
  const source = { id: "m1", title: "Kim keeps my geese", snippet: "Kim keeps my geese", score: 1 };
  // The same source sits in two places of the answer, and "Kim" left in either would fail the last
  // check.
  const answer = {
    ...{ role: "assistant", content: "Yes." },
    ...{ context_meta: { sources: [source] }, trace_stages: [{ stage: "retrieve", sources: [source] }] },
  };
  const messages = [{ role: "user", content: "Is somebody there?" }, answer];
  for (const id of ["one", "two"]) await uploadConversation(ada, { id, record: { messages } });
  const scheduler = cloud.use(createScheduler);
  // Key "0" lets the handler select from the first row on.
  scheduler.schedule({ kind: "earlier-answers", key: "0", dueAt: 0 });
  await scheduler.runDue();
  const exported = (await ada.get("/v1/auth/export")).text;
  expect(exported).toContain("Is somebody there?");
  expect(exported).toContain("m1");
  expect(exported).not.toContain("Kim");
});
