/** Fans events out from their producers to the windows. Nothing is queued: who isn't attached hears nothing. */
import type { EventChannel, EventPayload } from "./contract.ts";

export type EmitEvent = <E extends EventChannel>(channel: E, payload: EventPayload<E>) => void;

/** Delivers one event to one window. Its failure reaches the producer. */
export type EventSink = (channel: EventChannel, payload: unknown) => void;

export interface BridgeEventBus {
  attachWindow(windowId: number, sink: EventSink): void;
  disposeWindow(windowId: number): void;
  isAttached(windowId: number): boolean;
  /** With a `windowId`, only that window hears the event. */
  emit<E extends EventChannel>(channel: E, payload: EventPayload<E>, options?: { windowId?: number }): void;
}

export function createBridgeEventBus(): BridgeEventBus {
  const sinks = new Map<number, EventSink>();
  return {
    attachWindow: (windowId, sink) => void sinks.set(windowId, sink),
    disposeWindow: (windowId) => void sinks.delete(windowId),
    isAttached: (windowId) => sinks.has(windowId),
    emit(channel, payload, { windowId } = {}) {
      if (windowId !== undefined) sinks.get(windowId)?.(channel, payload);
      else for (const sink of [...sinks.values()]) sink(channel, payload);
    },
  };
}
