/** What the service adds to a turn before the vendor's request leaves. */
import { createBlock } from "#common/dwp/ruleBlocks.ts";
import { generateRuleYaml } from "#common/dwp/ruleYaml.ts";
import { VENDOR_IDS } from "#common/vendors.ts";
import { callVendor } from "#node/vendors/call.ts";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { remember } from "#service/areas/memory/testing/memories.ts";
import type * as TestCloud from "#service/testing/testCloud.ts";
import { allow, compareReported, type Row } from "./row.ts";
import { importWithVite } from "./service/importWithVite.ts";

/**
 * Times how long a question takes to reach the test vendors, once through the service and once by
 * a direct call. The account is first filled with memories and rules, so that the service has to
 * search and check as it would for a heavy user. Both ways go through `untilAsked`, which stops
 * the clock when the request arrives and not when the answer is back. The direct call with an
 * allowance on top is what the service is compared with.
 */
const MEMORIES = 5_000;
const RULES = 50;
const ALLOWED_MS = 50;
const SUBJECTS = ["invoices", "deployment", "holidays", "kitchen", "contracts", "database", "piano"];
/** One memory in so many is about the question: a word that a tenth of them holds tells nothing about one. */
const RARE = 250;
const PROMPT = "What did we decide about the geese and the garden? Write it to ada@example.org.";

export async function run(): Promise<Row[]> {
  const { register, startTestCloud } = await importWithVite<typeof TestCloud>(
    "/service/testing/testCloud.ts",
  );
  const vendors = await startTestVendors();
  const cloud = startTestCloud({ vendorOrigins: vendors.origins });

  // If the request arrives after 40 ms and the reply is complete after 90, this gives 40. The call
  // is still awaited to its end, so that one round does not run into the next.
  const untilAsked = (ask: () => Promise<unknown>) => async () => {
    const started = performance.now();
    // Set up before the call, and the time is noted on arrival. Asking for the next question only
    // after `ask` would miss the one it sent.
    const arrived = vendors.nextQuestion().then(() => performance.now());
    await ask();
    return (await arrived) - started;
  };

  try {
    const user = await register(cloud, "ada@example.org");
    await user.post("/v1/account/preferences", { pseudonymizer_mode: "strict" });
    for (let at = 0; at < MEMORIES; at++) {
      cloud.clock.now += 100;
      // With 5,000 memories, 20 are about the geese: numbers 0, 250, 500 and so on up to 4,750.
      // The others take the subjects in turn.
      const subject = at % RARE === 0 ? "the geese in the garden," : SUBJECTS[at % SUBJECTS.length];
      // The numbers make each text different. Memory 250 has option 1750 and shelf 56.
      await remember(user, `We decided on ${subject} number ${at}: option ${at * 7} of shelf ${at % 97}.`);
    }
    for (let at = 0; at < RULES; at++) {
      cloud.clock.now += 100;
      // The phrases carry the rule's number, so no two rules are alike, and the prompt holds none
      // of them.
      const triggers = [
        createBlock("prompt_topic", { topics: "violence, gambling" }),
        createBlock("prompt_phrase", { phrases: `project ${at}x, code name ${at}y` }),
      ];
      const yaml = generateRuleYaml(`rule ${at}`, triggers, [], [createBlock("block")]);
      // A refused rule would leave fewer to check than the row's title says.
      if ((await user.post("/v1/dwp/import", { yaml })).status !== 200)
        throw new Error("A rule was refused.");
    }
    const turn = {
      prompt: PROMPT,
      mode: "single",
      session_id: "bench",
      endpoints: Object.fromEntries(VENDOR_IDS.map((vendor) => [vendor, { api_key: TEST_KEY }])),
    };
    const throughService = untilAsked(async () => {
      const { body } = await user.post("/v1/orchestrate", turn);
      // A turn that found no memory has skipped part of the work, and its time would look better
      // than it should. It fails instead.
      if (!body.context_meta?.chunk_count) throw new Error("The turn used no memory.");
    });
    const direct = untilAsked(() =>
      callVendor({
        connection: { vendor: "openai", credential: TEST_KEY },
        messages: [{ role: "user", content: PROMPT }],
        origins: vendors.origins,
      }),
    );
    const what = `a turn reaches the vendor, ${MEMORIES} memories, ${RULES} rules (plain: a direct call and ${ALLOWED_MS} ms)`;
    const allowed = allow(ALLOWED_MS);
    // The factor is 1 because the allowance is already added to the direct call's time.
    return [await compareReported(what, 1, throughService, async () => (await direct()) + allowed, 21)];
  } finally {
    await Promise.all([cloud.close(), vendors.stop()]);
  }
}
