/*
 * Pins how loosely shaped data from the daemon and from callers is brought into fixed forms, and
 * how an action is run. The first tables feed the normalizers directly. The other tests put a test
 * client with prepared replies behind the provider, then look at the result, the error code and
 * what was sent.
 */
import { createHash } from "node:crypto";
import { expect, test } from "vitest";
import { DaemonCommandError } from "./driftwellIpcClient.ts";
import { createTeskBrelProvider, normalizeBrelAction, normalizeToolChainStep } from "./teskBrel.ts";
import { createTestClient } from "./testing/testClient.ts";

const effects = ["network", "file_read", "ui", "none", "process", "secret_access", "external_api"];
// An unknown effect is dropped, an empty list becomes "none", and 14 entries are cut to 10. Both
// spellings of the field are read. An id that is the number 0 gives way to the trimmed name. A
// missing signature is the hash of id and name joined by a colon, while an empty one is kept.
test.each([
  [
    { name: "a", side_effects: ["file_write", "magic"] },
    { sideEffects: ["file_write"], requiresConfirmation: true },
  ],
  [
    { name: "a", sideEffects: [...effects, ...effects] },
    { sideEffects: [...effects, ...effects].slice(0, 10) },
  ],
  [
    { name: "a", sideEffects: [] },
    { sideEffects: ["none"], requiresConfirmation: false },
  ],
  [
    { name: " a ", id: 0 },
    { id: "a", name: "a", version: "1.0.0", vendor: "generic", description: "Brel action a" },
  ],
  [
    { name: "a", id: "b" },
    { descriptorSignature: `sha256:${createHash("sha256").update("b:a").digest("hex")}` },
  ],
  [{ name: "a", descriptorSignature: "" }, { descriptorSignature: "" }],
])("an action of %j", (action, expected) => expect(normalizeBrelAction(action)).toMatchObject(expected));
// The name is required. The id may be absent, as in the table above, but not blank.
test.each([{ id: "a" }, { name: "a", id: "  " }, null])("%j is no action", (action) =>
  expect(normalizeBrelAction(action)).toBeUndefined(),
);

// The index 3 names a step without an id. An unknown role becomes "executor", as the summary
// shows, and an empty vendor is kept where a missing one gets a default.
test.each([
  [{}, { stepId: "step-3", role: "executor", vendor: "anthropic", actionName: "none", status: "completed" }],
  [
    {
      id: "s",
      role: "critic",
      adapter: { vendor: "x", model_hint: "m" },
      allowed_actions: ["go"],
      prompt: "p",
    },
    { stepId: "s", role: "critic", vendor: "x", model: "m", actionName: "go", summary: "p" },
  ],
  [
    { vendor: "", role: "boss", status: "odd" },
    { vendor: "", summary: "Executed executor step" },
  ],
])("a step of %j", (step, expected) => expect(normalizeToolChainStep(step, 3)).toMatchObject(expected));

test.each([
  [{}, ["search_web", "read_context_memory", "write_workspace_note"]],
  [{ vendor: "driftwell" }, ["read_context_memory", "write_workspace_note"]],
])("the built-in actions stand in when the daemon gives none: %j", async (filter, names) => {
  // A daemon that fails and one whose list has no usable action lead to the same built-in actions,
  // and the vendor filter applies to those too.
  for (const reply of [new Error("down"), { actions: [{}] }]) {
    const { client } = createTestClient({ LIST_BREL_ACTIONS: reply });
    const { actions } = await createTeskBrelProvider(client).listActions(filter);
    expect(actions.map(({ name }) => name)).toEqual(names);
  }
});

test("an action that changes something is not even sent without the user's word", async () => {
  const { client, commands } = createTestClient();
  const { executeAction } = createTeskBrelProvider(client);
  await expect(executeAction({ actionName: "write_workspace_note" })).rejects.toMatchObject({
    code: "SIDE_EFFECT_CONFIRMATION_REQUIRED",
    message:
      'Action "write_workspace_note" has side effects (file_write, database_write) and requires explicit user confirmation.',
    details: { requiresConfirmation: true },
  });
  // Effects that the caller names count as well, even for an action that is not built in.
  await expect(executeAction({ actionName: "x", sideEffects: ["process"] })).rejects.toThrow("(process)");
  await expect(executeAction({ actionName: "x", inputJson: "[" })).rejects.toMatchObject({
    code: "INVALID_BREL_INPUT",
  });
  await expect(executeAction({ actionName: " " })).rejects.toThrow("Brel actionName is required.");
  expect(commands()).not.toContain("EXECUTE_BREL_ACTION");
});

test("what the daemon did is told as it was, and a failure is never a success", async () => {
  // The replies are used in order, one for each `run` below, so the calls must not be rearranged.
  const { client, sent } = createTestClient({
    EXECUTE_BREL_ACTION: [
      {},
      { status: "cancelled", output: { a: 1 }, toolChain: [null, { id: "s" }] },
      new DaemonCommandError("Ask first.", "SIDE_EFFECT_CONFIRMATION_REQUIRED"),
      new DaemonCommandError("Broken.", "OTHER"),
    ],
  });
  const { executeAction } = createTeskBrelProvider(client);
  const run = () => executeAction({ actionName: "search_web", vendor: "acme" });
  // An empty reply counts as completed, and gets a plain output and one made-up step so that the
  // result has its full form.
  expect(await run()).toMatchObject({
    status: "completed",
    vendor: "acme",
    outputJson: '{"ok":true}',
    toolChain: [{ stepId: "step-1", model: "tesk-runtime", summary: "Executed Brel action search_web" }],
  });
  // What the caller left out is sent explicitly: an empty input, and `confirmed` as false.
  expect(sent.at(-1)?.[1]).toEqual({ actionName: "search_web", vendor: "acme", input: {}, confirmed: false });
  // A cancelled action is told as failed but keeps its output, and the `null` in its chain is
  // skipped.
  expect(await run()).toMatchObject({
    status: "failed",
    outputJson: '{"a":1}',
    toolChain: [{ stepId: "s" }],
  });
  // The code that asks for confirmation passes through unchanged, so the caller can ask the user.
  // The other code becomes a general one, with the message kept.
  await expect(run()).rejects.toMatchObject({
    code: "SIDE_EFFECT_CONFIRMATION_REQUIRED",
    message: "Ask first.",
  });
  await expect(run()).rejects.toMatchObject({ code: "RUNTIME_COMMAND_FAILED", message: "Broken." });
});

// A missing version gets the default and is valid, but one of the wrong type makes the envelope
// invalid. Of the vendors a, b, a the second "a" is dropped and the order kept, and the step 7
// adds none.
test.each([
  ["[]", { valid: true, teskVersion: "1.0.0", vendors: [], toolChain: [] }],
  ['{"tesk_version": 2}', { valid: false, teskVersion: "" }],
  [
    '{"meta": {"tesk": "1.0"}, "steps": [{"vendor": "a"}, 7, {"vendor": "b"}, {"vendor": "a"}]}',
    { vendors: ["a", "b"] },
  ],
])("the envelope %s", (envelopeJson, expected) => {
  const { inspectEnvelope } = createTeskBrelProvider(createTestClient().client);
  expect(inspectEnvelope({ envelopeJson })).toMatchObject(expected);
});
