/**
 * Points the chat's control strip at one of its controls. The strip may not be on screen yet, so the target waits
 * in a slot until the strip takes it.
 */
const TARGETS = ["mode", "model", "strategy", "limits"] as const;
export type ControlTarget = (typeof TARGETS)[number];

const EVENT = "corvane:control-strip";
let pending: ControlTarget | null = null;

export function requestControlFocus(target: ControlTarget): void {
  if (!TARGETS.includes(target)) return;
  pending = target;
  window.dispatchEvent(new CustomEvent(EVENT, { detail: { target } }));
}

export function takePendingControlFocus(): ControlTarget | null {
  const target = pending;
  pending = null;
  return target;
}

export function onControlFocusRequest(handler: (target: ControlTarget) => void): () => void {
  const listen = (event: Event) => {
    pending = null;
    handler((event as CustomEvent<{ target: ControlTarget }>).detail.target);
  };
  window.addEventListener(EVENT, listen);
  return () => window.removeEventListener(EVENT, listen);
}
