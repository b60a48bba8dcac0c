/**
 * Actions that any vendor's model may ask for, the steps of work that went through several vendors, and the
 * rule that an action which changes something needs the user's word first.
 */
import { asRecord, capList, isRecord, oneOf, parseJson, trimText } from "#common/normalise.ts";
import { SIDE_EFFECTS_REQUIRING_CONFIRMATION, VALID_SIDE_EFFECTS } from "#common/vocabulary.ts";
import { CodedError } from "#node/errors.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import type { Payload, Result } from "../bridge/contract.ts";
import type { Provider } from "../bridge/providers.ts";
import {
  createDriftwellIpcClient,
  DaemonCommandError,
  type IpcClient,
  MODEL_TIMEOUT_MS,
} from "./driftwellIpcClient.ts";
import { readTrimmedReply } from "./readReply.ts";

export type BrelActionDescriptor = Result<"tesk.listActions">["actions"][number];
export type ToolChainStep = Result<"tesk.executeAction">["toolChain"][number];
export type SideEffect = BrelActionDescriptor["sideEffects"][number];

/**
 * The same code is thrown by this process and looked for in the daemon's own refusals, so a caller
 * handles both alike.
 */
const CONFIRMATION_REQUIRED = "SIDE_EFFECT_CONFIRMATION_REQUIRED";
const OUTPUT_MAX = 64_000;

/**
 * Anything that is not an array needs no confirmation here. One listed effect among several is
 * enough to ask for it.
 */
export const requiresSideEffectConfirmation = (sideEffects: unknown): boolean =>
  Array.isArray(sideEffects) && SIDE_EFFECTS_REQUIRING_CONFIRMATION.some((one) => sideEffects.includes(one));

/**
 * The cut to ten comes after the unknown names have been dropped, so they take up none of the ten
 * places.
 */
const knownSideEffects = (list: unknown): SideEffect[] =>
  capList(list, Number.POSITIVE_INFINITY, (one) => oneOf(one, VALID_SIDE_EFFECTS, undefined)).slice(0, 10);

/**
 * A plain digest of id and name, for a descriptor that brings no signature. The prefix of 7
 * characters and 64 hex digits make 71, which fits the limit of 80 in `normalizeBrelAction`.
 */
const signatureOf = (id: string, name: string) => `sha256:${sha256Hex(`${id}:${name}`)}`;

/**
 * Gives undefined for an action without a name, and `listActions` leaves such entries out. Side
 * effects and signature are read in camel case first, then in snake case. A boolean
 * `requiresConfirmation` is kept as given; otherwise it follows from the cleaned side effects.
 */
export function normalizeBrelAction(value: unknown): BrelActionDescriptor | undefined {
  const action = asRecord(value);
  const name = trimText(action.name, 128);
  const id = trimText(action.id || action.name, 256);
  if (name === "" || id === "") return undefined;
  const sideEffects = knownSideEffects(action.sideEffects ?? action.side_effects);
  // A descriptor names at least one effect, so an empty list or one of unknown names reads as
  // "none".
  if (sideEffects.length === 0) sideEffects.push("none");
  return {
    brelVersion: "0.1",
    id,
    name,
    version: trimText(action.version || "1.0.0", 32),
    description: trimText(action.description || `Brel action ${name}`, 512),
    vendor: trimText(action.vendor || "generic", 64),
    sideEffects,
    requiresConfirmation:
      typeof action.requiresConfirmation === "boolean"
        ? action.requiresConfirmation
        : requiresSideEffectConfirmation(sideEffects),
    descriptorSignature: trimText(
      action.descriptorSignature ?? action.descriptor_signature ?? signatureOf(id, name),
      80,
    ),
  };
}

/**
 * The cast holds because each caller gives a name and the id is never empty. The number must be a
 * single digit to keep the id's last group at twelve characters.
 */
const builtin = (
  number: number,
  fields: Pick<BrelActionDescriptor, "name" | "description" | "vendor" | "sideEffects">,
) =>
  normalizeBrelAction({
    ...fields,
    id: `e8a2b4c6-1111-0000-aaaa-00000000000${number}`,
  }) as BrelActionDescriptor;

/** Stand in for the daemon's list while it gives none. */
export const BUILTIN_BREL_ACTIONS: readonly BrelActionDescriptor[] = [
  builtin(1, {
    name: "search_web",
    description: "Search the web and return top citations across vendor boundaries.",
    vendor: "generic",
    sideEffects: ["network"],
  }),
  builtin(2, {
    name: "read_context_memory",
    description: "Query local and workspace Tesk v1.0.0 memory segments with semantic ranking.",
    vendor: "driftwell",
    sideEffects: ["database_read"],
  }),
  builtin(3, {
    name: "write_workspace_note",
    description: "Persist a synthesized artifact or report into the local workspace.",
    vendor: "driftwell",
    sideEffects: ["file_write", "database_write"],
  }),
];

/** Reads a step as the daemon reports it or as it stands in an envelope. The position counts from 1. */
export function normalizeToolChainStep(value: unknown, position: number): ToolChainStep | undefined {
  if (!isRecord(value)) return undefined;
  // An envelope keeps vendor and model hint under `adapter`. Fields directly on the step win over
  // these.
  const adapter = asRecord(value.adapter);
  const [allowed] = Array.isArray(value.allowed_actions) ? value.allowed_actions : [];
  // An unknown role becomes "executor", and the default summary then names that role.
  const role = oneOf(value.role, ["planner", "executor", "verifier", "critic"], "executor");
  // The fallbacks use `??`, so an empty string counts as given: a vendor of "" stays "" and does
  // not become the default.
  return {
    stepId: trimText(value.stepId ?? value.id ?? `step-${position}`, 64),
    role,
    vendor: trimText(value.vendor ?? adapter.vendor ?? "anthropic", 64),
    model: trimText(value.model ?? adapter.model_hint ?? "claude-3-7-sonnet", 128),
    actionName: trimText(value.actionName ?? value.action_name ?? allowed ?? "none", 128),
    status: oneOf(value.status, ["completed", "skipped", "confirmation_required", "failed"], "completed"),
    summary: trimText(value.summary ?? value.prompt ?? `Executed ${role} step`, 500),
  };
}

export function normalizeToolChain(value: unknown, max = Number.POSITIVE_INFINITY): ToolChainStep[] {
  let position = 0;
  // The position rises before a step can be rejected, so a dropped entry still uses up its number.
  // A step, a string and another step, all without ids, give "step-1" and "step-3".
  return capList(value, max, (step) => normalizeToolChainStep(step, ++position));
}

/** The entry for a step that the daemon reported without details. */
const plainStep = (name: string, vendor: string): ToolChainStep => ({
  stepId: "step-1",
  role: "executor",
  vendor,
  model: "tesk-runtime",
  actionName: name,
  status: "completed",
  summary: `Executed Brel action ${name}`,
});

function parseInput(text: string, code: string, message: string): unknown {
  const value = parseJson(text);
  // Undefined can stand for failure because no JSON text yields it; the text `null` is valid and
  // passes.
  if (value === undefined) throw new CodedError(code, message);
  return value;
}

/**
 * A string goes out as it is, without added quotes. A missing or null output becomes
 * `{"ok":true}`, so that the caller gets some text.
 */
const outputText = (output: unknown) =>
  trimText(typeof output === "string" ? output : JSON.stringify(output ?? { ok: true }), OUTPUT_MAX);

/** `sideEffects` counts for an action that is in no list; the bridge never carries it. */
interface BrelProvider extends Omit<Provider<"tesk">, "executeAction"> {
  executeAction(
    action: Payload<"tesk.executeAction"> & { sideEffects?: unknown },
  ): Promise<Result<"tesk.executeAction">>;
}

export function createTeskBrelProvider(
  client: IpcClient = createDriftwellIpcClient({ timeoutMs: 30_000 }),
): BrelProvider {
  async function listActions({ vendor }: { vendor?: string } = {}) {
    const wanted = trimText(vendor, 64);
    const ofVendor = (actions: readonly BrelActionDescriptor[]) =>
      actions.filter((action) => wanted === "" || action.vendor === wanted);
    // A daemon that fails or can't be reached counts as one that lists nothing, so listing still
    // gives an answer.
    const reply = await client
      .request("LIST_BREL_ACTIONS", wanted ? { vendor: wanted } : {})
      .catch(() => undefined);
    const actions = capList(reply?.actions, Number.POSITIVE_INFINITY, normalizeBrelAction);
    // The built-in list is chosen before the vendor filter. If the daemon lists actions but none
    // of this vendor, the answer is empty; without any from the daemon, "driftwell" gives the two
    // built-in actions of that vendor.
    return { actions: ofVendor(actions.length > 0 ? actions : BUILTIN_BREL_ACTIONS) };
  }

  return {
    listActions,

    // Name and input are checked first, then the action is looked up and confirmation demanded.
    // The request to run it goes out only after all of these have passed.
    async executeAction({ actionName, vendor, inputJson, confirmed, sideEffects }) {
      const wanted = trimText(actionName, 128);
      if (wanted === "") throw new Error("Brel actionName is required.");
      const input = parseInput(
        trimText(inputJson, 32_000) || "{}",
        "INVALID_BREL_INPUT",
        "Brel action inputJson must be valid JSON.",
      );
      // Asks for every vendor's actions, since the caller's vendor may differ from the one under
      // which the action is listed.
      const { actions } = await listActions();
      // A listed action brings its own side effects, and those the caller names are ignored. They
      // count only for an action that neither name nor id finds.
      const action = actions.find(({ id, name }) => name === wanted || id === wanted) ?? {
        name: wanted,
        vendor: trimText(vendor || "generic", 64),
        sideEffects: Array.isArray(sideEffects) ? knownSideEffects(sideEffects) : ["none" as const],
      };
      const { name } = action;
      // Only the boolean true confirms; a string such as "true" does not.
      if (requiresSideEffectConfirmation(action.sideEffects) && confirmed !== true)
        throw new CodedError(
          CONFIRMATION_REQUIRED,
          `Action "${name}" has side effects (${action.sideEffects.join(", ")}) and requires explicit user confirmation.`,
          { details: { actionName: name, sideEffects: action.sideEffects, requiresConfirmation: true } },
        );

      // The caller's vendor goes before the listed one, so an action can be run through another
      // vendor.
      const sentTo = trimText(vendor || action.vendor, 64);
      const reply = await client
        .request(
          "EXECUTE_BREL_ACTION",
          { actionName: name, vendor: sentTo, input, confirmed: confirmed === true },
          MODEL_TIMEOUT_MS,
        )
        .catch((failure) => {
          // The daemon may demand confirmation where the check above did not. Its message is kept,
          // but this error carries no details.
          if (failure instanceof DaemonCommandError && failure.daemonCode === CONFIRMATION_REQUIRED)
            throw new CodedError(CONFIRMATION_REQUIRED, failure.message);
          throw failure;
        });
      // The spread comes first, so the name looked up and the text made here replace fields of the
      // same name in the reply.
      const answer = { ...reply, actionName: name, outputJson: outputText(reply.output) };
      return readTrimmedReply("tesk.executeAction", answer, {
        vendor: sentTo,
        // A missing status counts as completed, and any value other than "completed" as failed,
        // "skipped" included.
        status: (status) => ((status ?? "completed") === "completed" ? "completed" : "failed"),
        toolChain(toolChain, { tool_chain }) {
          const chain = toolChain ?? tool_chain;
          // An empty array from the daemon stays empty; only a reply without a list gets the plain
          // step.
          return Array.isArray(chain) ? normalizeToolChain(chain) : [plainStep(name, sentTo)];
        },
      });
    },

    inspectEnvelope({ envelopeJson }) {
      const text = trimText(envelopeJson, 200_000);
      if (text === "") throw new Error("Tesk envelopeJson is required.");
      const envelope = asRecord(
        parseInput(text, "INVALID_TESK_ENVELOPE", "Tesk envelopeJson must be valid JSON."),
      );
      // An envelope that states no version is taken as 1.0.0, and `valid` below depends on the
      // version alone.
      const teskVersion = trimText(envelope.tesk_version ?? asRecord(envelope.meta).tesk ?? "1.0.0", 32);
      const toolChain = normalizeToolChain(envelope.tool_chain ?? envelope.toolChain ?? envelope.steps, 50);
      return {
        valid: teskVersion === "1.0.0" || teskVersion === "1.0",
        teskVersion,
        vendors: [...new Set(toolChain.map(({ vendor }) => vendor))].filter(Boolean),
        toolChain,
      };
    },
  };
}
