/**
 * The bridge inside a page, in two halves. The isolated half owns the raw channel to the core process and
 * gives the isolation script its three functions. The page's half builds what that script exposes, out of
 * copies; the two talk through events on an element that is in no document and that only they hold.
 */
import type { IsolationApi } from "../../../core/shell/types.ts";
import type { Wire } from "./wire.ts";

/** What crosses from the isolated half to the page: functions by number, records by field, the rest copied. */
type Exposed = { f: number } | { fields: Record<string, Exposed> } | { value: unknown };
/** An argument of the page: a callback by number, or a copied value; neither stands for undefined. */
type Argument = { callback?: number; value?: unknown };
type Answer = { result: Exposed } | { error: string };

interface Line {
  expose: { name: string; api: Exposed };
  call: { f: number; args: Argument[]; id: number };
  /** Comes before the call's event has ended; a call without one is settled later. */
  answer: Answer;
  settle: { id: number; value?: unknown; error?: string };
  callback: { callback: number; args: unknown[] };
}

export function isolatedHalf(
  makeWire: () => Wire,
  secret: string,
  binding: string,
  isolationScript: (shell: IsolationApi) => void,
): void {
  if (window !== window.top) return;
  const scope = globalThis as unknown as Record<string, (text: string) => void>;
  const toCore = scope[binding] as (text: string) => void;
  const wire = makeWire();
  const calls = new Map<number, { resolve(value: unknown): void; reject(failure: Error): void }>();
  const listeners = new Map<string, Set<(payload: unknown) => void>>();
  const functions = new Map<number, (...args: unknown[]) => unknown>();
  const waiting: Line["expose"][] = [];
  let line: EventTarget | undefined;
  let count = 0;

  const post = <K extends keyof Line>(type: K, detail: Line[K]) =>
    line?.dispatchEvent(new CustomEvent(type, { detail }));
  const messageOf = (failure: unknown) => (failure instanceof Error ? failure.message : String(failure));

  const describe = (value: unknown): Exposed => {
    if (typeof value === "function") {
      count += 1;
      functions.set(count, value as (...args: unknown[]) => unknown);
      return { f: count };
    }
    if (value && typeof value === "object" && Object.getPrototypeOf(value) === Object.prototype)
      return { fields: Object.fromEntries(Object.entries(value).map(([key, v]) => [key, describe(v)])) };
    return { value };
  };

  const call = ({ f, args, id }: Line["call"]): void => {
    try {
      const result = functions.get(f)?.(
        ...args.map(({ callback, value }) =>
          callback === undefined
            ? value
            : (...given: unknown[]) => post("callback", { callback, args: given }),
        ),
      );
      if (!(result instanceof Promise)) post("answer", { result: describe(result) });
      else
        result.then(
          (value) => post("settle", { id, value }),
          (failure) => post("settle", { id, error: messageOf(failure) }),
        );
    } catch (failure) {
      post("answer", { error: messageOf(failure) });
    }
  };

  addEventListener(
    secret,
    (event) => {
      if (line) return;
      event.stopImmediatePropagation();
      line = (event as MouseEvent).relatedTarget as EventTarget;
      line.addEventListener("call", (e) => {
        const { detail } = e as CustomEvent<Line["call"] | null>;
        // What has no copy arrives as nothing at all.
        if (detail) call(detail);
        else post("answer", { error: "The call's arguments could not be copied." });
      });
      for (const exposed of waiting.splice(0)) post("expose", exposed);
    },
    true,
  );

  // The core process calls this one; no page can.
  scope[`${binding}In`] = (text) => {
    const message = wire.unpack(text) as {
      id?: number;
      result?: unknown;
      error?: string;
      channel?: string;
      payload?: unknown;
    };
    if (message.id === undefined) {
      for (const listener of [...(listeners.get(message.channel ?? "") ?? [])]) listener(message.payload);
      return;
    }
    const made = calls.get(message.id);
    calls.delete(message.id);
    if (message.error === undefined) made?.resolve(message.result);
    else made?.reject(new Error(message.error));
  };

  isolationScript({
    invoke: (channel, payload) =>
      new Promise((resolve, reject) => {
        count += 1;
        const id = count;
        const text = wire.pack(payload === undefined ? { id, channel } : { id, channel, payload });
        calls.set(id, { resolve, reject });
        toCore(text);
      }),
    on(channel, f) {
      const heard = listeners.get(channel) ?? new Set();
      listeners.set(channel, heard);
      // A function of its own for each call: one callback added twice is two listeners.
      const listener = (payload: unknown) => f(payload);
      heard.add(listener);
      return () => void heard.delete(listener);
    },
    expose(name, api) {
      const exposed = { name, api: describe(api) };
      if (line) post("expose", exposed);
      else waiting.push(exposed);
    },
  });
}

/**
 * Runs before any script of the page and keeps its own copies of what it uses, since the page may replace
 * every built-in later.
 */
export function pageHalf(secret: string): void {
  if (window !== window.top) return;
  const { dispatchEvent, addEventListener } = EventTarget.prototype;
  const apply = Function.prototype.call.bind(Function.prototype.call) as (
    f: unknown,
    self: unknown,
    ...args: unknown[]
  ) => unknown;
  const { defineProperty, freeze, keys } = Object;
  const { get, set, delete: remove } = Map.prototype;
  const detailOf = Object.getOwnPropertyDescriptor(CustomEvent.prototype, "detail")?.get;
  const [Custom, Wait, Failure] = [CustomEvent, Promise, Error];
  const reject = Promise.reject.bind(Promise);
  const callbacks = new Map<number, unknown>();
  const promises = new Map<number, { resolve(value: unknown): void; reject(failure: Error): void }>();
  const line = document.createElement("i");
  let count = 0;
  let answer: Answer | undefined;

  const post = <K extends keyof Line>(type: K, detail: Line[K]) =>
    apply(dispatchEvent, line, new Custom(type, { detail }));
  const listen = <K extends keyof Line>(type: K, f: (detail: Line[K]) => void) =>
    apply(addEventListener, line, type, (event: Event) => f(apply(detailOf, event) as Line[K]));
  const own = (target: object, key: string | number, value: unknown) =>
    defineProperty(target, key, { value, enumerable: true });

  const argument = (value: unknown): Argument => {
    if (typeof value !== "function") return value === undefined ? {} : { value };
    count += 1;
    apply(set, callbacks, count, value);
    return { callback: count };
  };
  const mirror = (exposed: Exposed): unknown => {
    if ("f" in exposed) return freeze((...given: unknown[]) => call(exposed.f, given));
    if (!("fields" in exposed)) return exposed.value;
    const copy = {};
    const names = keys(exposed.fields);
    for (let i = 0; i < names.length; i++) {
      const name = names[i] as string;
      own(copy, name, mirror(exposed.fields[name] as Exposed));
    }
    return freeze(copy);
  };
  const call = (f: number, given: unknown[]) => {
    const args: Argument[] = [];
    for (let i = 0; i < given.length; i++) own(args, i, argument(given[i]));
    answer = undefined;
    count += 1;
    const id = count;
    post("call", { f, args, id });
    const got = answer as Answer | undefined;
    answer = undefined;
    if (!got) return new Wait((resolve, refuse) => apply(set, promises, id, { resolve, reject: refuse }));
    return "result" in got ? mirror(got.result) : reject(new Failure(got.error));
  };

  listen("expose", ({ name, api }) => own(window, name, mirror(api)));
  listen("answer", (detail) => {
    answer = detail;
  });
  listen("settle", ({ id, value, error }) => {
    const made = apply(get, promises, id) as ReturnType<typeof promises.get>;
    apply(remove, promises, id);
    if (error === undefined) made?.resolve(value);
    else made?.reject(new Failure(error));
  });
  listen("callback", ({ callback, args }) => {
    const f = apply(get, callbacks, callback) as ((...args: unknown[]) => void) | undefined;
    f?.(...args);
  });
  window.dispatchEvent(new MouseEvent(secret, { relatedTarget: line }));
}
