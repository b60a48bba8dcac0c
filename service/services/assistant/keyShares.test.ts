import { expect, test } from "vitest";
import { TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { setUpChatScene } from "../../areas/chat/testing/chatScene.ts";
import { createKeyShares } from "./keyShares.ts";

const TAKEN_A_MINUTE = 20;
let taken: number[] = [];
const scene = setUpChatScene({ CORVANE_VENDOR_KEY_OPENAI: TEST_KEY }, () => {
  const { now } = scene.cloud.clock;
  taken = taken.filter((at) => at > now - 60_000);
  if (taken.length >= TAKEN_A_MINUTE)
    return {
      status: 429,
      headers: { "x-should-retry": "false" },
      body: { error: { message: "Rate limit reached" } },
    };
  taken.push(now);
  return "Yes";
});

test("a program that asks without a pause leaves the others a part of what a shared key takes", async () => {
  const [guest, colleague] = [await scene.newUser(), await scene.newUser()];
  const { key } = (await guest.post("/v1/api-keys", { label: "Script" })).body;
  const question = { model: "gpt-5.4", messages: [{ role: "user", content: "Again" }] };
  const askAtOnce = async (count: number) => {
    const asked = Array.from({ length: count }, () =>
      guest.send("POST", "/v1/chat/completions", question, { authorization: `Bearer ${key}` }),
    );
    return (await Promise.all(asked)).map(({ status }) => status);
  };
  const askInChat = async () => (await colleague.ask({ endpoints: {} })).status;
  // These refusals are what teaches the service the vendor's limit; before them nobody is held
  // back.
  expect(await askAtOnce(24)).toEqual([...Array(20).fill(200), ...Array(4).fill(429)]);
  expect(await askInChat()).toBe(429);

  scene.cloud.clock.now += 60_001;
  // Not awaited yet: some of these questions finish only once the clock has moved on.
  const program = askAtOnce(24);
  // With 20 taken before the refusal, the program is held from 20 * 0.7 = 14 on, which leaves room
  // for the colleague's two.
  await expect.poll(() => taken.length).toBeGreaterThan(13);
  expect([await askInChat(), await askInChat()]).toEqual([200, 200]);
  // The script's other questions were only waiting.
  scene.cloud.clock.now += 60_001;
  expect(await program).toEqual(Array(24).fill(200));
});

test("a refusal in a quiet minute, as by one busy model, slows nobody down later", () => {
  const { clock, use } = scene.cloud;
  const shares = use(createKeyShares);
  const key = { vendor: "openrouter", source: "team", teamId: "crew" } as const;
  // Two people, since somebody alone with a key never waits and the test would prove nothing.
  for (const name of ["colleague", "coder"]) shares.count(name, key);
  // Takes the coder's own question out again, which leaves one in the minute. That is below 10, so
  // no limit is noted.
  shares.noteRefusal("coder", key);
  clock.now += 60_001;
  // Goes well past 10: had the refusal counted, the coder would have to wait from the eleventh
  // question on.
  for (let asked = 0; asked < 30; asked++) {
    expect(shares.mustWait("coder", key)).toBe(false);
    shares.count("coder", key);
  }
});
