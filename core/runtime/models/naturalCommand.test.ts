/*
 * Covers how command replies are turned into something the window can show, and how shared
 * settings are changed. The first table feeds raw results to the normaliser and compares message
 * and fields. The other tests run the shared commands against scripted daemon replies; the last
 * adds a store of choices, to see when a changed vendor replaces the one in use.
 */
import { expect, test } from "vitest";
import { createChoiceStore, followingCommands } from "../../privatemode/choices.ts";
import { createTestClient } from "../testing/testClient.ts";
import { normalizeNaturalCommandResult } from "./naturalCommand.ts";
import { createSharedCommandsProvider } from "./sharedCommands.ts";

const processing = { location: "cloud", provider: "acme", model: "one", cost_usd: 0.0012 };
// The preview shows `x: 1` because it prints the arguments as the daemon sent them, while the
// returned `args` keep just what the contract knows. "executed" is no status this step may report
// and becomes "rejected". A cost of 0.0012 is written with six decimals, a negative one counts as
// unknown, and the location "remote" drops the processing line altogether.
test.each([
  [{ status: "executed" }, { status: "rejected", message: "No supported command was found." }],
  [
    {
      status: "confirmation_required",
      request: { commandId: "settings.update", args: { strategy: "council", x: 1 } },
    },
    {
      message:
        'Command preview: settings.update {"strategy":"council","x":1}\nConfirmation is required. This preview was not executed.',
      commandId: "settings.update",
      args: { strategy: "council" },
    },
  ],
  [
    { status: "text", answer: "Hi", processing },
    { message: "Hi\nProcessed in the cloud by acme · one; estimated cost $0.001200." },
  ],
  [
    { answer: "Hi", processing: { location: "local" } },
    { message: "Hi\nProcessed locally by AI; no API cost." },
  ],
  [
    { answer: "Hi", processing: { ...processing, cost_usd: -1 } },
    { message: "Hi\nProcessed in the cloud by acme · one; estimated cost unavailable." },
  ],
  [{ answer: "Hi", processing: { location: "remote" } }, { message: "Hi" }],
])("%j", (result, expected) => {
  expect(normalizeNaturalCommandResult(result)).toMatchObject(expected);
});

test("shared settings: the last events, a guarded change, and no success without one", async () => {
  // Of thirty events the last twenty remain, so the first one shown is number 10, its type turned
  // into text.
  const events = Array.from({ length: 30 }, (_, at) => ({ type: at, surface: "web" }));
  // A revision of 2.5 is not a whole number and is read as 0. The two replies in the array answer
  // the two `execute` calls in turn.
  const { client, sent } = createTestClient({
    GET_COMMAND_STATE: { state: { revision: 2.5 }, events },
    EXECUTE_SHARED_COMMAND: [
      { result: { status: "conflict", state: { revision: 4 } } },
      { result: { status: "cancelled" } },
    ],
  });
  const commands = createSharedCommandsProvider(client);
  const { state, events: shown } = await commands.state();
  expect(state).toEqual({ strategy: "auto", revision: 0 });
  expect(shown).toHaveLength(20);
  expect(shown[0]).toEqual({ type: "10", surface: "web" });
  const change = { args: { strategy: "drift" }, confirmed: true, expectedRevision: 0, idempotencyKey: "" };
  expect(await commands.execute(change)).toMatchObject({ status: "conflict", state: { revision: 4 } });
  // Index 0 is the state request, so this is the first change. The empty `idempotencyKey` is not
  // sent.
  expect(sent[1]?.[1]).toEqual({ args: { strategy: "drift" }, confirmed: true, expectedRevision: 0 });
  // A conflict comes back as a result with the current state, but "cancelled" has to reject, or it
  // could pass for success.
  await expect(commands.execute(change)).rejects.toMatchObject({ code: "COMMAND_NOT_COMPLETED" });
});

test("a vendor that was asked for in Smart mode takes no private chat from a model on this computer", async () => {
  const state = { vendor: "openai", model: "gpt-6", revision: 1 };
  const { client } = createTestClient({
    EXECUTE_SHARED_COMMAND: { result: { status: "completed", changed: true, state } },
  });
  const choices = createChoiceStore();
  const commands = createSharedCommandsProvider(client, followingCommands(choices));
  const change = { args: { vendor: "openai" }, confirmed: true };
  // Sets the vendor in use, lets the daemon confirm "openai" and returns the vendor that is then
  // chosen.
  const answering = async (vendor: string, isForPrivateMode: boolean) => {
    choices.set(undefined, { vendor });
    await commands.execute({ ...change, isForPrivateMode });
    return choices.get()?.vendor;
  };
  // "ollama" stays when the change is not meant for private mode and gives way when it is.
  // "mistral" gives way even without that mark.
  expect(await answering("ollama", false)).toBe("ollama");
  expect(await answering("ollama", true)).toBe("openai");
  expect(await answering("mistral", false)).toBe("openai");
});
