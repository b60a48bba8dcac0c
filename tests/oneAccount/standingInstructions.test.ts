/**
 * What an account sets for every answer reaches the model on each road. The compiler asks for a line here for a new
 * setting or a new kind of document: the words that it gives a model, or that it gives none.
 */
import { expect, onTestFinished, test } from "vitest";
import type { ArtifactKind } from "#common/dwp/artifactForm.ts";
import type { StoredGuidelines } from "#common/guidelines.ts";
import type { AccountPreferences } from "#common/preferences.ts";
import { createChatRuntimeProvider } from "#core/runtime/models/chatRuntime.ts";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { keysFor } from "#service/areas/chat/testing/chatScene.ts";
import { startSignedIn } from "./testing/computers.ts";

/**
 * A null in place of a setting means that it gives a model no words. Both helpers below skip such
 * a row, so it is neither sent nor looked for.
 */
interface Setting<Value = unknown> {
  readonly value: Value;
  /** What a model is told then. Left out where the setting only makes another one count. */
  readonly says?: string;
}

/**
 * The `-?` in the check at the end asks for a row even where the preference is optional, so a new
 * preference fails the type check until somebody decides between words and null. `satisfies`
 * checks this without widening the rows to the general type.
 */
const PREFERENCES = {
  system_prompt: { value: "Use metres.", says: "Use metres." },
  response_style: { value: "concise", says: "Keep the answer brief" },
  ai_preference: null,
  always_preview: null,
  appearance: null,
  avatar_data_url: null,
  blocked_vendors: null,
  vendor_daily_usd: null,
  clean_prompts: null,
  default_model: null,
  default_privacy_mode: null,
  display_name: null,
  fallback_models: null,
  favorite_models: null,
  favorite_vendors: null,
  mode_config: null,
  profile_timezone: null,
  prompt_defaults: null,
  pseudonymizer_mode: null,
  show_actual_cost: null,
} satisfies { [Name in keyof AccountPreferences]-?: Setting<AccountPreferences[Name]> | null };

/**
 * No null is allowed here, unlike in the other two tables. `says` is a piece of the finished
 * instruction and need not resemble the value: `{ stem: "strong" }` has to arrive as "strong
 * emphasis on science".
 */
const GUIDELINES = {
  toggles: { value: { stem: "strong" }, says: "strong emphasis on science" },
  free_text: { value: { hobbies: "Weaving" }, says: "Hobbies: Weaving" },
  blend_weight: { value: 2, says: "take priority over other context" },
} satisfies { [Name in keyof StoredGuidelines]-?: Setting<StoredGuidelines[Name]> };

/**
 * The guideline and the playbook hold only the body of a YAML document, and the test puts the
 * `meta` block in front. The persona is plain text, which goes out as a description on a route of
 * its own.
 */
const DOCUMENTS = {
  guideline: { value: "shape:\n  tone: solemn", says: "Tone: solemn" },
  playbook: { value: "trigger:\n  mode: always\nprompt: Count twice.", says: "Count twice." },
  persona: { value: "Say arr.", says: "Say arr." },
  memory: null,
  pack: null,
  policy: null,
  "redaction-pattern": null,
  source: null,
  theme: null,
  trace: null,
} satisfies Record<ArtifactKind, Setting<string> | null>;

/**
 * The three tables share one set of names here. A name used twice would hide the earlier row, and
 * its words would no longer be looked for.
 */
const SETTINGS = { ...PREFERENCES, ...GUIDELINES, ...DOCUMENTS };
/**
 * For the preferences this gives `{ system_prompt: "Use metres.", response_style: "concise" }`, as
 * the null rows become empty lists that `flatMap` drops.
 */
const valuesOf = (settings: Record<string, Setting | null>) =>
  Object.fromEntries(Object.entries(settings).flatMap(([name, set]) => (set ? [[name, set.value]] : [])));
/**
 * Returns names instead of a yes or no, so a failed `toEqual([])` shows which settings were lost.
 * An empty text yields all eight names that have `says`, so a question that was never asked cannot
 * pass as complete.
 */
const listMissing = (text: string) =>
  Object.entries<Setting | null>(SETTINGS).flatMap(([name, set]) =>
    set?.says && !text.includes(set.says) ? name : [],
  );

// Everything is set once in the browser, and then the same check runs on one road after another.
// The order matters: the window asks before the daemon has a vendor, then with one, and then with
// the service cut off.
test("each setting for every answer reaches the web app's models, the window's and programs that read the memory", async () => {
  const vendors = await startTestVendors();
  onTestFinished(vendors.stop);
  // The key in `env` belongs to the service and not to the account. The window's first question
  // needs it, because the daemon has no vendor connected at that point.
  const { browser, daemon, line } = await startSignedIn({
    vendorOrigins: vendors.origins,
    env: { CORVANE_VENDOR_KEY_MISTRAL: TEST_KEY },
  });
  await browser.post("/v1/account/preferences", valuesOf(PREFERENCES));
  await browser.post("/v1/rooms/users/me/guidelines", { body: valuesOf(GUIDELINES) });
  const { guideline, playbook, persona } = DOCUMENTS;
  for (const [kind, { value }] of Object.entries({ guideline, playbook })) {
    // The id needs its quotes, since a plain YAML value may not begin with "@". The line break at
    // the end lets the body start as a new top-level key beside `meta`.
    const meta = `meta:\n  tesk: 0.3.0\n  kind: ${kind}\n  id: "@me/${kind}"\n  version: 1.0.0\n`;
    await browser.post("/v1/dwp/import", { yaml: meta + value, enable: true });
  }
  const pirate = { name: "Pirate", description: persona.value };
  const { id } = (await browser.post("/v1/corvane/personas", pirate)).body;
  await browser.post(`/v1/corvane/personas/${id}/activate`);
  const { key } = (await browser.post("/v1/api-keys", { label: "Editor" })).body;
  // Sends the API key instead of the browser's session, as a program outside the app would. It
  // returns the raw text, so `listMissing` can search a reply without knowing its shape.
  const askProgram = async (path: string, body: object) => {
    const headers = { authorization: `Bearer ${key}`, "content-type": "application/json" };
    return (await fetch(line.origin + path, { method: "POST", headers, body: JSON.stringify(body) })).text();
  };
  /** It begins with a slip, which the web app refuses. Here it must cost none of the instructions. */
  const askWindow = () =>
    createChatRuntimeProvider(daemon.client).send({
      ...{
        sessionId: "s",
        prompt: "/capability none Hello",
        messages: [],
        mode: "single",
        verifyLevel: "off",
      },
      ...{ contextEnabled: true, saveHistory: true },
    });
  const lastSystem = () => vendors.questions.at(-1)?.system ?? "";

  await browser.post("/v1/orchestrate", { prompt: "Hello", mode: "single", endpoints: keysFor("openai") });
  expect(listMissing(lastSystem()), "web app").toEqual([]);
  // The web app's question must not remain the last one. If the window asked nothing, the next
  // check would otherwise pass on that older question.
  vendors.reset();
  await askWindow();
  expect(listMissing(lastSystem()), "window, on a key of the service").toEqual([]);
  // From here on the window's questions are answered through the daemon, so the checks read
  // `daemon.questions` instead of `vendors.questions`.
  await daemon.connect();
  expect(await askWindow(), "the window names who answers").toMatchObject({ persona: "Pirate" });
  expect(listMissing(daemon.questions.at(-1)?.system ?? ""), "window").toEqual([]);
  // With the line cut, the instructions can only come from what the daemon already holds on the
  // computer.
  line.cut();
  expect(await askWindow()).toMatchObject({ persona: "Pirate" });
  expect(listMissing(daemon.questions.at(-1)?.system ?? ""), "window, without the service").toEqual([]);
  // `askProgram` uses the same line, so it has to work again before the programs are tried.
  await line.mend();
  expect(listMissing(await askProgram("/mcp/actions/read_context", {})), "/mcp").toEqual([]);

  // A program that was written for a vendor has its own instructions, and gets the answers that it expects.
  await askProgram("/v1/chat/completions", { model: "mistral", messages: [{ role: "user", content: "Hi" }] });
  // The "Hi" proves that the program's question arrived. Without it, an empty system text could
  // also mean that no question was received, because `lastSystem` turns a missing one into "".
  expect([vendors.questions.at(-1)?.turns.at(-1)?.content, lastSystem()]).toEqual(["Hi", ""]);
});

// Only the first message names the playbook, and the new prompt "At night" does not. The
// instruction can therefore reach the model only if the playbook is found again in the earlier
// messages.
test("a playbook that works over several messages goes on in the window, too", async () => {
  const { browser, daemon } = await startSignedIn();
  await browser.post("/v1/templates/playbook-bug-hunt/install");
  await daemon.connect();
  const messages = [
    { role: "user" as const, content: "/capability playbook-bug-hunt The lamp flickers" },
    { role: "assistant" as const, content: "When does it flicker?" },
  ];
  await createChatRuntimeProvider(daemon.client).send({
    ...{ sessionId: "s", prompt: "At night", messages, mode: "single", verifyLevel: "off" },
    ...{ contextEnabled: true, saveHistory: true },
  });
  expect(daemon.questions.at(-1)?.system).toContain("List three possible causes");
});
