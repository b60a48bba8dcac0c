/**
 * The message channel between one page and the core process. Who calls is told by the browser, never by the
 * page: each call names its script context, the context its frame, and the frame its address.
 */
import { randomBytes } from "node:crypto";
import type { IsolationApi, Sender } from "#core/shell/types.ts";
import { messageOf } from "#node/errors.ts";
import type { Frames, Target } from "./frames.ts";
import { isolatedHalf, pageHalf } from "./page/bridge.ts";
import { callText } from "./page/source.ts";
import { createWire } from "./page/wire.ts";

export interface BridgeOptions {
  target: Target;
  frames: Frames;
  pageId: number;
  isolationScript: string;
  toPublic: (url: string) => string;
  call: (channel: string, sender: Sender, payload: unknown) => unknown;
}

export interface Bridge {
  send(channel: string, payload: unknown): void;
}

const WORLD = "isolation";
const name = () => `k${randomBytes(16).toString("hex")}`;

export async function installBridge(options: BridgeOptions): Promise<Bridge> {
  const { target, frames, pageId, toPublic } = options;
  const { session, targetId } = target;
  const wire = createWire();
  const binding = name();
  const secret = name();
  const contexts = new Map<number, string>();
  let main: number | undefined;

  session.on("Runtime.executionContextCreated", ({ context }) => {
    const frameId = (context.auxData as { frameId?: string } | undefined)?.frameId;
    if (context.name !== WORLD || !frameId) return;
    contexts.set(context.id, frameId);
    if (frameId === targetId) main = context.id;
  });
  session.on("Runtime.executionContextDestroyed", ({ executionContextId }) => {
    contexts.delete(executionContextId);
    if (main === executionContextId) main = undefined;
  });
  session.on("Runtime.executionContextsCleared", () => {
    contexts.clear();
    main = undefined;
  });

  const push = (executionContextId: number, message: unknown, id?: number) => {
    const text = JSON.stringify(wire.pack(message));
    // The page may have gone on to another document meanwhile; then nobody waits for this.
    session
      .send("Runtime.evaluate", {
        expression: `${binding}In(${text}, ${id})`,
        contextId: executionContextId,
        silent: true,
      })
      .catch(() => {});
  };

  /** A page makes many calls from one address. */
  let last = { url: "", shown: "" };
  const addressOf = (frameId: string) => {
    const url = frames.url(frameId);
    if (url !== last.url) last = { url, shown: toPublic(url) };
    return last.shown;
  };

  const answer = async (text: string, executionContextId: number) => {
    const { id, channel, payload } = wire.unpack(text) as { id: number; channel: string; payload?: unknown };
    const frameId = contexts.get(executionContextId) ?? "";
    try {
      const sender: Sender = {
        pageId,
        isMainFrame: frameId === targetId,
        url: addressOf(frameId),
      };
      push(executionContextId, { result: await options.call(channel, sender, payload) }, id);
    } catch (failure) {
      push(executionContextId, { error: messageOf(failure) }, id);
    }
  };
  session.on("Runtime.bindingCalled", ({ name: called, payload, executionContextId }) => {
    // A text that can't be unpacked names no call to answer.
    if (called === binding) answer(payload, executionContextId).catch(() => {});
  });

  const script = new Function("shell", options.isolationScript) as (shell: IsolationApi) => void;
  await Promise.all([
    session.send("Runtime.enable"),
    session.send("Runtime.addBinding", { name: binding, executionContextName: WORLD }),
    // The isolated half listens first, then the page's half hands over what connects them.
    session.send("Page.addScriptToEvaluateOnNewDocument", {
      worldName: WORLD,
      source: callText(isolatedHalf, createWire, secret, binding, script),
    }),
    session.send("Page.addScriptToEvaluateOnNewDocument", { source: callText(pageHalf, createWire, secret) }),
  ]);

  return {
    send(channel, payload) {
      if (main !== undefined) push(main, { channel, payload });
    },
  };
}
