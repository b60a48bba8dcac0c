/**
 * Stands in for the core process: the page's bridge object, built from the contract. It checks every payload and
 * every answer with the bridge's own validator, so a test that passes here sends what the core would take.
 */

import { EVENTS, listEvents, subscribeMethodName } from "#core/bridge/contract/events.ts";
import {
  type Channel,
  type CorvaneDesktop,
  type EventChannel,
  type EventPayload,
  listMethods,
  type Payload,
  type Result,
} from "#core/bridge/contract.ts";
import { type SchemaNode, validate } from "#core/bridge/schema.ts";

export type Answers = {
  [C in Channel]?: (payload: Payload<C>) => Result<C> | Promise<Result<C>>;
};

export interface FakeBridge {
  bridge: CorvaneDesktop;
  /** Every call in the order in which it came. */
  calls: { channel: Channel; payload: unknown }[];
  /** The payloads of one channel's calls. */
  sent(channel: Channel): unknown[];
  /** Sets or replaces an answer; a function that throws makes the call fail with its message, code and details. */
  answer(answers: Answers): void;
  emit<E extends EventChannel>(channel: E, payload: EventPayload<E>): void;
}

const failure = (code: string, message: string, details?: unknown) => ({
  ok: false,
  error: { code, message, ...(details !== undefined && { details }) },
});

export function createFakeBridge(initial: Answers = {}): FakeBridge {
  const answers: Answers = { ...initial };
  const calls: FakeBridge["calls"] = [];
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const bridge: Record<string, Record<string, unknown>> = {};

  for (const { namespace, method, channel, params, result } of listMethods()) {
    const call = async (...given: unknown[]) => {
      const payload = given[0];
      calls.push({ channel, payload });
      const checked = validate(params, payload);
      if (!checked.ok) return failure("VALIDATION_ERROR", "Invalid payload", checked.errors);
      const reply = answers[channel] as ((payload: unknown) => unknown) | undefined;
      if (!reply) return failure("NOT_IMPLEMENTED", "This action is not available here.");
      try {
        const data = await reply(payload);
        const sound = validate(result, data);
        if (!sound.ok) console.error(`The stand-in's answer to ${channel} is not valid`, sound.errors);
        // On its way to a real window, an answer becomes a copy.
        return sound.ok
          ? { ok: true, data: structuredClone(data) }
          : failure("INVALID_RESULT", `Invalid answer to ${channel}`);
      } catch (error) {
        const {
          code = "INTERNAL_ERROR",
          message,
          details,
        } = error as Error & { code?: string; details?: object };
        return failure(code, message, details);
      }
    };
    bridge[namespace] = { ...bridge[namespace], [method]: call };
  }

  for (const { channel } of listEvents()) {
    const namespace = channel.split(".")[0] ?? "";
    const heard = new Set<(payload: unknown) => void>();
    listeners.set(channel, heard);
    bridge[namespace] = {
      ...bridge[namespace],
      [subscribeMethodName(channel)]: (listener: (payload: unknown) => void) => {
        heard.add(listener);
        return () => heard.delete(listener);
      },
    };
  }

  return {
    bridge: { bridgeVersion: 1, ...bridge } as unknown as CorvaneDesktop,
    calls,
    sent: (channel) => calls.filter((call) => call.channel === channel).map(({ payload }) => payload),
    answer: (more) => void Object.assign(answers, more),
    emit(channel, payload) {
      const checked = validate<unknown>(EVENTS[channel].payload as SchemaNode, payload);
      if (!checked.ok) throw new Error(`Invalid event ${channel}: ${JSON.stringify(checked.errors)}`);
      for (const listener of listeners.get(channel) ?? []) listener(payload);
    },
  };
}
