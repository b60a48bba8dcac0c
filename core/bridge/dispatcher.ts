/**
 * The road of one call: find the method, check the payload, ask the handler, guard the result. Whatever
 * happens on it, the answer is an envelope and the call is counted once.
 */
import { diskFullError, isCodedError, isDiskFull } from "#node/errors.ts";
import { type BridgeEnvelope, type BridgeError, getMethod } from "./contract.ts";
import { assertNoForbiddenShapes } from "./guard.ts";
import { validate } from "./schema.ts";

// A handler gets only payloads that its method's schema has let through.
// biome-ignore lint/suspicious/noExplicitAny: the types of the table's handlers differ, their lookup is by name
export type BridgeHandler = (payload?: any) => unknown;
/**
 * Handlers by the two halves of a channel: "system.notify" is found under `system`, then `notify`.
 */
export type HandlerLookup = { readonly [namespace: string]: { readonly [method: string]: BridgeHandler } };

/**
 * Carries neither payload nor error text. `action` is the channel as it was called, even when no
 * such method exists.
 */
export interface BridgeCallEvent {
  surface: "gui";
  category: string;
  action: string;
  /**
   * "blocked" means that the handler succeeded but its result was withheld. Unknown methods and
   * missing handlers count as "error".
   */
  outcome: "success" | "error" | "validation_error" | "not_implemented" | "blocked";
  durationMs: number;
}

export interface DispatcherOptions {
  onEvent?: (event: BridgeCallEvent) => void;
  log?: (line: string) => void;
  now?: () => number;
}

export interface Dispatcher {
  dispatch(channel: string, payload?: unknown): Promise<BridgeEnvelope>;
}

interface Answer {
  outcome: BridgeCallEvent["outcome"];
  envelope: BridgeEnvelope;
}

/**
 * Keeps the outcome that is counted and the envelope that is sent together, so that each refusal
 * decides both in one place.
 */
const refuse = (outcome: BridgeCallEvent["outcome"], error: BridgeError): Answer => ({
  outcome,
  envelope: { ok: false, error },
});

/**
 * For failures whose text may hold paths or other private facts: the caller gets a fixed message,
 * and the log gets the error's name.
 */
const hidden = (outcome: "error" | "blocked") =>
  refuse(outcome, { code: "INTERNAL_ERROR", message: "internal error" });

/**
 * Anything can be thrown, so this must not fail itself: null, a bare string or an error with an
 * empty name all give "Error".
 */
function nameOf(failure: unknown): string {
  const name = (failure as { name?: unknown } | null | undefined)?.name;
  return typeof name === "string" && name ? name : "Error";
}

/**
 * Looks at own properties only. A plain lookup of "toString" would find the function inherited
 * from `Object.prototype` and call it as a handler.
 */
const own = <T>(table: { readonly [name: string]: T }, name: string): T | undefined =>
  Object.hasOwn(table, name) ? table[name] : undefined;

export function createDispatcher(handlers: HandlerLookup, options: DispatcherOptions = {}): Dispatcher {
  const { onEvent, log = console.error, now = Date.now } = options;

  async function answer(channel: string, namespace: string, method: string, payload: unknown) {
    const definition = getMethod(namespace, method);
    if (!definition)
      return refuse("error", { code: "UNKNOWN_METHOD", message: `no such bridge method: ${channel}` });

    // Comes before the lookup of the handler, so a bad payload is reported as such even where no
    // handler is registered.
    const checked = validate(definition.params, payload);
    if (!checked.ok)
      return refuse("validation_error", {
        code: "VALIDATION_ERROR",
        message: `invalid payload for ${channel}`,
        details: checked.errors,
      });

    // The empty record stands in for a namespace without handlers, so both gaps end in the same
    // refusal.
    const handler = own(own(handlers, namespace) ?? {}, method);
    if (typeof handler !== "function")
      return refuse("error", { code: "UNKNOWN_METHOD", message: `no handler registered for ${channel}` });

    let data: unknown;
    try {
      // The handler gets the value that validation returned, not the raw payload. Awaiting inside
      // the `try` also catches promises that reject later.
      data = await handler(checked.value);
    } catch (thrown) {
      // The only failure of the system that the user can mend.
      const failure = isDiskFull(thrown) && !isCodedError(thrown) ? diskFullError() : thrown;
      // Only coded errors cross with their own message and details. A full disk joins them by
      // being replaced with an error of fixed text, since the original message may name a path.
      if (isCodedError(failure)) {
        const { code, message, details } = failure;
        return refuse(code === "NOT_IMPLEMENTED" ? "not_implemented" : "error", {
          code,
          message,
          ...(details !== undefined && { details }),
        });
      }
      log(`[corvane-desktop] bridge handler error in ${channel} (${nameOf(failure)})`);
      return hidden("error");
    }

    // Runs on the awaited result, because a pending promise would show none of its fields. What
    // the guard throws names the place of the offence, so only its name is logged.
    try {
      assertNoForbiddenShapes(data);
    } catch (failure) {
      log(`[corvane-desktop] bridge handler ${channel} produced a forbidden shape (${nameOf(failure)})`);
      return hidden("blocked");
    }
    return { outcome: "success", envelope: { ok: true, data } } satisfies Answer;
  }

  return {
    async dispatch(channel, payload) {
      const startedAt = now();
      // Windows can send anything at run time, so null and undefined become the empty text, which
      // ends as an unknown method and is counted as "unknown" under "bridge".
      const action = String(channel ?? "");
      const [namespace = "", method = ""] = action.split(".");
      const { outcome, envelope } = await answer(action, namespace, method, payload);
      try {
        // The duration includes the wait for the handler. If the clock was set back meanwhile, say
        // from 1000 to 400, it is counted as 0 and not as -600.
        onEvent?.({
          surface: "gui",
          category: namespace || "bridge",
          action: action || "unknown",
          outcome,
          durationMs: Math.max(0, now() - startedAt),
        });
      } catch {
        // Counting a call must never change its answer.
      }
      return envelope;
    },
  };
}
