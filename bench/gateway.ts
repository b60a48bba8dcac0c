/** What the gateway adds between a program and its vendor until the first byte, also for a long conversation of a coding tool. */
import { BUILTIN_CATALOGUE } from "#common/catalogue/builtIn.ts";
import { createPseudonyms } from "#common/redaction/pseudonyms.ts";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import type * as TestCloud from "#service/testing/testCloud.ts";
import { allow, compareReported, type Row } from "./row.ts";
import { importWithVite } from "./service/importWithVite.ts";

const ALLOWED_MS = 10;
const MODEL = "claude-sonnet-5-5";
/** Of 50 lines each, some 500 kB. */
const LONG_TURNS = 101;
const CODE =
  "  const address = settings.get('address') ?? `http://127.0.0.1`; // read again after a change\n";

/**
 * The roles alternate from the user on, so an odd number of turns ends with a question: 3 turns
 * are user, assistant, user. The index in front makes the messages differ.
 */
const writeRequest = (turns: number, linesPerTurn: number) =>
  JSON.stringify({
    model: MODEL,
    max_tokens: 1_000,
    stream: true,
    system: [{ type: "text", text: "You help with code.", cache_control: { type: "ephemeral" } }],
    messages: Array.from({ length: turns }, (_, at) => ({
      role: at % 2 === 0 ? "user" : "assistant",
      content: [{ type: "text", text: `${at}: ${CODE.repeat(linesPerTurn)}` }],
    })),
  });

/**
 * Sends one request and times it until the first chunk of the body, not just until the headers. A
 * refusal throws, so that a quick error cannot pass for a quick answer.
 */
async function untilFirstByte(address: string, key: string, body: string): Promise<number> {
  const headers = { "content-type": "application/json", "x-api-key": key, "anthropic-version": "2023-06-01" };
  const started = performance.now();
  const reply = await fetch(address, { method: "POST", headers, body });
  if (!reply.ok) throw new Error(`The request was refused: ${reply.status} ${await reply.text()}`);
  const reader = reply.body?.getReader();
  await reader?.read();
  const took = performance.now() - started;
  // The rest is read after the clock has stopped, so that this answer is finished before the next
  // request begins.
  while (!(await reader?.read())?.done);
  return took;
}

export async function run(): Promise<Row[]> {
  // The import at the top brings the types alone; the module itself is loaded here, through Vite.
  const { register, startTestCloud } = await importWithVite<typeof TestCloud>(
    "/service/testing/testCloud.ts",
  );
  const vendors = await startTestVendors();
  const cloud = startTestCloud({
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_ANTHROPIC: TEST_KEY },
    heavyThread: new URL("../service/services/heavyWork/thread.ts", import.meta.url),
  });
  try {
    const user = await register(cloud, "ada@example.org");
    const { key } = (await user.post("/v1/api-keys")).body;
    const { origin } = await cloud.openLine();
    // A second account that differs in the redaction patterns installed next. The last row
    // compares it with the first account, which has none of them.
    const guarded = await register(cloud, "grace@example.org");
    const { key: guardedKey } = (await guarded.post("/v1/api-keys")).body;
    for (const { kind, slug } of BUILTIN_CATALOGUE)
      if (kind === "redaction-pattern") await guarded.post(`/v1/templates/${slug}/install`, {});
    // Before its compiler is warm, a service that has just begun takes twice as long.
    for (let at = 0; at < 60; at++) await untilFirstByte(`${origin}/v1/messages`, key, writeRequest(3, 2));
    // Shared by both sides of the last comparison, so that no two calls send the same
    // conversation.
    let turns = LONG_TURNS;
    /** The next turn of a conversation of 500 kB, which must be answered. */
    const proceed = (asKey: string) => {
      // A question and an answer are added each time, 103 turns and then 105, which keeps the
      // number odd and the last message a user's.
      turns += 2;
      return untilFirstByte(`${origin}/v1/messages`, asKey, writeRequest(turns, 50));
    };
    const allowed = allow(ALLOWED_MS);
    // Both sides send the same body, one through the gateway and one straight to the test vendor.
    // With 5 ms at the vendor, 2 for the search and 10 allowed, the gateway may take 17.
    const measure = (what: string, body: string) =>
      compareReported(
        `${what} (plain: the vendor itself, the search for secrets and ${ALLOWED_MS} ms)`,
        1,
        () => untilFirstByte(`${origin}/v1/messages`, key, body),
        async () => {
          const started = performance.now();
          // The search is done here and its result dropped, as just its time is wanted. The
          // pseudonyms are made anew in each round, so none are carried over from the last.
          createPseudonyms("secrets").hide(body);
          const searched = performance.now() - started;
          return (
            searched +
            allowed +
            (await untilFirstByte(`${vendors.origins.anthropic}/v1/messages`, TEST_KEY, body))
          );
        },
        41,
      );
    // The elements are awaited in turn, so no two measurements run at the same time.
    return [
      await measure("the first byte through the gateway", writeRequest(3, 2)),
      await measure("the same with 200 kB of conversation", writeRequest(41, 50)),
      await compareReported(
        "each of 20 turns with 500 kB and all built-in redaction patterns (plain: without a pattern)",
        3,
        () => proceed(guardedKey),
        () => proceed(key),
        20,
      ),
    ];
  } finally {
    await Promise.all([cloud.close(), vendors.stop()]);
  }
}
