/*
 * Checks which failures askPatiently waits out, and how often, under each kind of patience. The
 * helper feeds it a list of failures and reports the final answer or error code together with the
 * number of pauses.
 */
import { expect, test } from "vitest";
import { CodedError } from "./errors.ts";
import { askPatiently } from "./patientAsking.ts";

/** Fails with these codes, one after the other, before it answers. */
async function askAfter(codes: string[], patience: { paysOnce?: boolean; isScheduled?: boolean } = {}) {
  const pauses: number[] = [];
  const ask = async () => {
    // Each attempt uses up one code; once the list is empty, the question is answered.
    const code = codes.shift();
    if (code) throw new CodedError(code, code);
    return "Twelve.";
  };
  // Notes the pause and returns at once, so that the minutes of real waiting don't pass in the
  // test.
  const wait = async (ms: number) => pauses.push(ms);
  const { signal } = new AbortController();
  const outcome = await askPatiently(ask, signal, { ...patience, wait }).catch((failure) => failure.code);
  return { outcome, pauses: pauses.length };
}

test("an agent outlasts a network that is away, and not a key that is refused", async () => {
  expect(await askAfter(["PROVIDER_UNAVAILABLE", "PROVIDER_BROKE_OFF"])).toEqual({
    outcome: "Twelve.",
    pauses: 2,
  });
  expect(await askAfter(["PROVIDER_AUTH"])).toEqual({ outcome: "PROVIDER_AUTH", pauses: 0 });
  // Six pauses lie between seven attempts. The seventh failure is thrown as it is, so two of the
  // nine codes are never used.
  expect(await askAfter(Array(9).fill("PROVIDER_RATE_LIMITED"))).toEqual({
    outcome: "PROVIDER_RATE_LIMITED",
    pauses: 6,
  });

  // A routine has a budget, and a broken answer was paid for.
  expect(await askAfter(["PROVIDER_UNAVAILABLE", "PROVIDER_BROKE_OFF"], { paysOnce: true })).toEqual({
    outcome: "PROVIDER_BROKE_OFF",
    pauses: 1,
  });
});

// The first code is in small letters, which must match the list in capitals as well.
test.each(["local_model_unavailable", "PROVIDER_UNREACHABLE", "NO_MODEL"])(
  "a schedule outlasts a model on this computer that has not started yet (%s), and whoever has begun the work by hand is told at once",
  async (code) => {
    expect(await askAfter([code, code], { isScheduled: true })).toEqual({ outcome: "Twelve.", pauses: 2 });
    expect(await askAfter([code])).toEqual({ outcome: code, pauses: 0 });
  },
);
