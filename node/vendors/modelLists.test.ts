/*
 * Checks which model is asked as vendors add and retire names, from the lists that they give out
 * and from the names that the application knows itself. The test server holds each vendor's living
 * models in `liveModels`, which a test replaces to move into the future. A connection must pass
 * through `refresh` and then `describe` to carry a vendor's list; without that, the known names
 * alone decide. Where a model turns out to be gone in the middle of a question, `onModelGone` has
 * the list forget it, and the question goes on with a successor.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { KEY_VENDOR_IDS, type VendorId } from "#common/vendors.ts";
import { createQuestions, modelOf } from "../models/askModels.ts";
import { callVendor } from "./call.ts";
import { costOf, findSuccessor, listModelsOf } from "./catalogue.ts";
import { firstModelOf, listOffered, smallModelOf } from "./chatModels.ts";
import { createModelLists } from "./modelLists.ts";
import { startTestVendors, TEST_KEY, type TestVendors } from "./testing/testVendors.ts";
import type { VendorConnection } from "./vendors.ts";

let vendors: TestVendors;
beforeAll(async () => {
  vendors = await startTestVendors();
});
beforeEach(() => vendors.reset());
afterAll(() => vendors.stop());

const LISTING = KEY_VENDOR_IDS.filter((vendor) => vendor !== "azure");

/**
 * Makes new lists at each call unless given some, so that a changed `liveModels` is seen at once
 * and not hidden by a list that was read before. A test that later forgets a model passes its own.
 */
async function connect(vendor: VendorId, lists = createModelLists({ origins: vendors.origins })) {
  const connection: VendorConnection = { vendor, credential: TEST_KEY };
  await lists.refresh([connection]);
  return lists.describe(connection);
}

test.each(LISTING)(
  "%s answers to every model that is offered, and to one that is there in a year",
  async (vendor) => {
    const ask = (connection: Awaited<ReturnType<typeof connect>>, modelId: string) =>
      callVendor({
        connection,
        modelId,
        messages: [{ role: "user", content: "Hello" }],
        origins: vendors.origins,
      });
    const connection = await connect(vendor);
    expect(connection.models?.length).toBeGreaterThan(0);
    // The application's own list names nothing that the vendor has not.
    expect(listOffered(connection)).toEqual(listOffered({ vendor }));
    // One after the other, each listed name gets a real request in the vendor's form. A refused
    // one would throw and fail the test.
    for (const { modelId } of listModelsOf(connection)) await ask(connection, modelId);

    const first = firstModelOf(connection);
    // The cast merely satisfies the type of the key; the vendor is the one under test. Of the two
    // new names the higher number should win.
    vendors.liveModels[vendor as "openai"] = ["next-year-1", "next-year-2"];
    const later = await connect(vendor);
    const next = firstModelOf(later);
    // What these two list is no promise, so their names are known or nothing.
    expect(next).toBe(vendor === "together" || vendor === "fireworks" ? first : "next-year-2");
  },
);

test("a retired name leads to the vendor's next one by price and kind, also where the list still has it", async () => {
  const lists = createModelLists({ origins: vendors.origins });
  // The same `lists` serves `forgetModel` further down, so what is forgotten there shows in this
  // connection's description.
  const connection = await connect("openai", lists);
  expect(findSuccessor(connection, "gpt-4o")).toBe("gpt-6.1-sol");
  expect(findSuccessor(connection, "gpt-4o-mini")).toBe("gpt-6-luna");
  expect(findSuccessor({ vendor: "anthropic" }, "claude-sonnet-4-5")).toBe("claude-sonnet-5-5");
  expect(findSuccessor({ vendor: "mistral" }, "mistral-small-2407")).toBe("mistral-small-latest");
  expect(findSuccessor({ vendor: "mistral" }, "open-mixtral-8x22b")).toMatch(/^mistral-/);
  expect(findSuccessor({ vendor: "mistral" }, "devstral-small-2505")).toBe("codestral-latest");
  // Whoever has chosen a free one goes on without paying.
  expect(findSuccessor({ vendor: "openrouter" }, "nvidia/nemotron-3-ultra-550b-a55b:free")).toBe(
    "google/gemma-4-31b-it:free",
  );
  // Just two of these are free, and one of those is for code. The heir of a free chat model should
  // be the free chat model.
  const fresh = ["acme/chat-2", "acme/coder-2:free", "google/gemma-5:free"].map((modelId) => ({ modelId }));
  expect(findSuccessor({ vendor: "openrouter", models: fresh }, "google/gemma-4-31b-it:free")).toBe(
    "google/gemma-5:free",
  );
  // With nothing free left there is no successor at all, as a paid model would cost somebody who
  // chose not to pay.
  const paid = { vendor: "openrouter", models: fresh.slice(0, 1) } as const;
  expect(findSuccessor(paid, "google/gemma-4-31b-it:free")).toBeUndefined();
  expect(smallModelOf(connection)).toBe("gpt-6-luna");
  // Of a list that names mostly dead ones, the likest to the default is tried first, whatever it costs.
  const retiredModels = listOffered({ vendor: "together" });
  const models = ["meta-llama/Old-1", "zai-org/GLM-9", "meta-llama/Old-2"].map((modelId) => ({ modelId }));
  const left = { vendor: "together", models, retiredModels } as const;
  expect(findSuccessor(left, "moonshotai/Kimi-K3")).toBe("zai-org/GLM-9");
  // With just the first known name retired, the second takes over before any stranger from the
  // vendor's list.
  expect(firstModelOf({ ...left, retiredModels: retiredModels.slice(0, 1) })).toBe(retiredModels[1]);

  // One answer is queued, so the first request alone fails. The repeated question reaches the
  // successor and is answered as usual.
  vendors.answerNext({ status: 404, body: { error: { code: "model_not_found", message: "No such model" } } });
  const gone: string[] = [];
  const questions = createQuestions({
    messages: [],
    candidates: [{ connection, modelId: "gpt-6.1-sol" }],
    origins: vendors.origins,
    onModelGone(candidate) {
      gone.push(modelOf(candidate).modelId);
      return lists.forgetModel(connection, candidate.modelId);
    },
  });
  const [candidate] = [{ connection, modelId: "gpt-6.1-sol" }];
  const answer = await questions.ask("Answer", candidate, "[[say: Here I am.]]");
  expect(answer).toMatchObject({ text: "Here I am.", modelId: "gpt-6.2-sol" });
  // The turn's next question does not try it again.
  await questions.ask("Answer", candidate, "Go on");
  // Three requests for two questions: the failed one, its repetition with the successor, and the
  // second question. That one goes to the successor directly, although its candidate still names
  // the old model.
  expect(vendors.questions.map(({ model }) => model)).toEqual(["gpt-6.1-sol", "gpt-6.2-sol", "gpt-6.2-sol"]);
  expect(gone).toEqual(["gpt-6.1-sol"]);
  expect(listOffered(lists.describe(connection))).not.toContain("gpt-6.1-sol");
});

// Walks through a vendor's whole offer by retiring whichever model is the default, and compares
// the price of each one that follows.
test.each(LISTING)("%s: no much dearer model answers by itself once the default is gone", (vendor) => {
  const costs = (modelId: string) => costOf({ vendor, modelId }, 1_000, 1_000);
  let left = listOffered({ vendor });
  // Taken once, from the first default, and not renewed in the loop. Otherwise each step could
  // treble the price of the one before.
  const most = 3 * costs(left[0] ?? "");
  // Each default is retired in its turn.
  for (; left.length > 0; left = left.filter((modelId) => modelId !== left[0])) {
    const next = firstModelOf({ vendor, models: left.map((modelId) => ({ modelId })) });
    // Once all that is left costs more than the limit, the cheapest must be chosen. With a limit
    // of 3 and models at 4 and 9, the bound becomes 4.
    expect(costs(next)).toBeLessThanOrEqual(Math.max(most, Math.min(...left.map(costs))));
    // The new default moves to the front, as the loop retires whatever stands there. Every round
    // removes a name, so the walk ends.
    left = [next, ...left.filter((modelId) => modelId !== next)];
  }
});

/** Half of the known models are gone, and whatever else a vendor makes stands between their heirs. */
const IN_A_YEAR: Partial<Record<VendorId, { live: string[]; first: string; small: string }>> = {
  openai: {
    live: [
      ...[
        "gpt-8-pro",
        "gpt-8-orion",
        "gpt-8-sol-preview",
        "gpt-7.2-sol",
        "gpt-7.2-sol-2027-10-01",
        "gpt-7-luna",
      ],
      ...["gpt-5.4", "gpt-image-4", "gpt-realtime-3", "text-embedding-4-large", "omni-moderation-2"],
    ],
    first: "gpt-7.2-sol",
    small: "gpt-7-luna",
  },
  anthropic: {
    live: [
      "claude-opus-7",
      "claude-haiku-6-5",
      "claude-sonnet-7-1-20271101",
      "claude-sonnet-7",
      "claude-haiku-4-5",
    ],
    first: "claude-sonnet-7-1-20271101",
    small: "claude-haiku-6-5",
  },
  google: {
    live: [
      "gemini-5-flash-image",
      "gemini-5-flash-lite",
      "gemini-5-flash-tts",
      "gemini-5-flash",
      "gemini-5-pro",
    ],
    first: "gemini-5-flash",
    small: "gemini-5-flash-lite",
  },
  // Their names differ in the size alone, and the default is the large one.
  groq: {
    live: ["openai/gpt-oss-2-20b", "openai/gpt-oss-2-120b", "whisper-large-v4"],
    first: "openai/gpt-oss-2-120b",
    small: "openai/gpt-oss-2-120b",
  },
};

// The lists hold traps beside the heirs: a preview with a higher number, a dated twin of a plain
// name, and models for pictures or speech. A higher version wins even when it bears a date, as
// "claude-sonnet-7-1-20271101" does over "claude-sonnet-7".
test.each(Object.entries(IN_A_YEAR))(
  "the heirs of %s's models take their places",
  async (vendor, { live, first, small }) => {
    vendors.liveModels[vendor as "openai"] = live;
    const connection = await connect(vendor as VendorId);
    expect([firstModelOf(connection), smallModelOf(connection)]).toEqual([first, small]);
    // The names are joined so that one pattern can rule out every kind that doesn't chat.
    expect(
      listModelsOf(connection)
        .map(({ modelId }) => modelId)
        .join(),
    ).not.toMatch(/image|tts|realtime|embedding|moderation/);
  },
);

test.each(LISTING)(
  "%s still answers when every name that is known has been retired since",
  async (vendor) => {
    const lists = createModelLists({ origins: vendors.origins });
    // Perplexity's list has its models under a prefix, yet the answer is expected to name the
    // model without it.
    vendors.liveModels[vendor as "openai"] = [vendor === "perplexity" ? "perplexity/next" : "next-year-1"];
    const connection: VendorConnection = { vendor, credential: TEST_KEY };
    // No list has been read for this connection, so this is a name that the application knows, and
    // the vendor has it no longer.
    const modelId = firstModelOf(connection);
    const { ask } = createQuestions({
      messages: [],
      candidates: [{ connection, modelId }],
      origins: vendors.origins,
      // Here the vendor's list comes into play for the first time: without this step the question
      // could only try further known names, all of them dead.
      onModelGone: (candidate) => lists.forgetModel(connection, candidate.modelId),
    });
    expect((await ask("Answer", { connection, modelId }, "Hello")).modelId).toMatch(/^next/);
  },
);

test("a key that may ask models and not list them says so once none is left that is known", async () => {
  vendors.liveModels.openai = ["gpt-9-sol"];
  const connection: VendorConnection = { vendor: "openai", credential: TEST_KEY };
  // Without `onModelGone` nobody fetches the vendor's list, so its one living model stays
  // undiscovered and the known names run out. The error should then say what the user can do about
  // it.
  const { ask } = createQuestions({
    messages: [],
    candidates: [{ connection, modelId: "gpt-5.4" }],
    origins: vendors.origins,
  });
  const asking = ask("Answer", { connection, modelId: "gpt-5.4" }, "Hello");
  await expect(asking).rejects.toThrow(/Allow the key to list models/);
});

test("a list is read once a day for each key, and a vendor that gives none changes nothing", async () => {
  // The clock is a plain number, so a day passes without waiting.
  let now = 0;
  const lists = createModelLists({ origins: vendors.origins, now: () => now });
  const known: VendorConnection = { vendor: "openai", credential: TEST_KEY };
  const unknown: VendorConnection = { vendor: "openai", credential: "wrong" };
  // Two refreshes at the same time share one reading for the same key. The wrong key gets no list
  // and must not spoil the other's.
  await Promise.all([lists.refresh([known]), lists.refresh([known, unknown])]);
  await lists.refresh([known]);
  expect(vendors.listings).toEqual(["openai"]);
  // 25 hours are just past the day for which a list holds.
  now += 25 * 60 * 60_000;
  await lists.refresh([known]);
  expect(vendors.listings).toHaveLength(2);
  // Without a list of its own, the wrong key's connection falls back on the names that the
  // application knows.
  expect(listOffered(lists.describe(unknown))).toEqual(listOffered({ vendor: "openai" }));
});
