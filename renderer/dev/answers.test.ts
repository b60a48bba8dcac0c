/*
 * Compares the channels of the bridge contract with the keys of the sample answers, so both an
 * unlisted gap and a listed method that gains an answer fail.
 */
import { expect, test } from "vitest";
import { listMethods } from "#core/bridge/contract.ts";
import { sampleAnswers } from "./answers.ts";

/** They need a real computer, or no page asks them. */
const UNANSWERED = [
  "chat.stop",
  "collaboration.getSpace",
  "identity.createAnonymous",
  "integrations.install",
  "system.downloadUpdate",
  "system.getCapabilities",
  "system.getPlatform",
  "system.installUpdate",
  "system.notify",
  "tesk.inspectEnvelope",
  "vault.get",
];

test("the stand-in for the core has an answer to every other method", () => {
  const answers = sampleAnswers();
  const missing = listMethods().flatMap(({ channel }) => (channel in answers ? [] : channel));
  // The comparison is ordered, so `UNANSWERED` has to stay sorted.
  expect(missing.sort()).toEqual(UNANSWERED);
});
