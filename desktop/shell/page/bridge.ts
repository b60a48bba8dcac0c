/**
 * The bridge inside a page, in two halves. The isolated half owns the raw channel to the core process and
 * gives the isolation script its three functions. The page's half builds what that script exposes, out of
 * copies; the two talk through events on an element that is in no document and that only they hold. A call's
 * payload and its result cross as packed text, which the isolation script hands on unopened: the browser copies a
 * text between the worlds much faster than an object.
 */
import type { IsolationApi } from "#core/shell/types.ts";
import type { Wire } from "./wire.ts";

/** What crosses from the isolated half to the page: functions by number, records by field, the rest copied. */
type Exposed = { f: number } | { fields: Record<string, Exposed> } | { value: unknown };
/** An argument of the page: a callback by number, or a copied value; neither stands for undefined. */
type Argument = { callback?: number; value?: unknown };
type Packed = { text: string };
type Answer = { result: Exposed } | { error: string };

interface Line {
  expose: { name: string; api: Exposed };
  call: { f: number; args: Argument[]; id: number };
  /** A call with one plain value: the function's number, the call's, and the packed value, with blanks between. */
  packedCall: string;
  /** The call's number, a blank, and the core's packed answer. */
  packedSettle: string;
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
  const scope = globalThis as unknown as Record<string, (text: string, id?: number) => void>;
  const toCore = scope[binding] as (text: string) => void;
  const wire = makeWire();
  const packed = new WeakSet<object>();
  const seal = (text: string): Packed => {
    const sealed = { text };
    packed.add(sealed);
    return sealed;
  };
  const isPacked = (value: unknown): value is Packed => packed.has(value as object);
  const calls = new Map<number, (answer: Packed) => void>();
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
          (value) =>
            isPacked(value) ? post("packedSettle", `${id} ${value.text}`) : post("settle", { id, value }),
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
      line.addEventListener("packedCall", (e) => {
        const { detail } = e as CustomEvent<string>;
        const [head = "", f, id] = /^(\d+) (\d+) /.exec(detail) ?? [];
        const text = detail.slice(head.length);
        call({ f: Number(f), id: Number(id), args: text === "" ? [] : [{ value: seal(text) }] });
      });
      for (const exposed of waiting.splice(0)) post("expose", exposed);
    },
    true,
  );

  // The core process calls this one; no page can.
  scope[`${binding}In`] = (text, id) => {
    if (id === undefined) {
      const { channel, payload } = wire.unpack(text) as { channel: string; payload: unknown };
      for (const listener of [...(listeners.get(channel) ?? [])]) listener(payload);
      return;
    }
    calls.get(id)?.(seal(text));
    calls.delete(id);
  };

  isolationScript({
    invoke: (channel, payload) =>
      new Promise((resolve) => {
        count += 1;
        const value = isPacked(payload) ? payload.text : wire.pack(payload);
        calls.set(count, resolve);
        toCore(`{"payload":${value},"id":${count},"channel":${JSON.stringify(channel)}}`);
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
 * Runs before any script of the page and keeps its own copies of what touches the line, since the page may replace
 * every built-in later.
 */
export function pageHalf(makeWire: () => Wire, secret: string): void {
  if (window !== window.top) return;
  const wire = makeWire();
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
    answer = undefined;
    count += 1;
    const id = count;
    if (given.length <= 1 && typeof given[0] !== "function") {
      try {
        post("packedCall", `${f} ${id} ${given[0] === undefined ? "" : wire.pack(given[0])}`);
      } catch {
        return reject(new Failure("The call's arguments could not be copied."));
      }
    } else {
      const args: Argument[] = [];
      for (let i = 0; i < given.length; i++) own(args, i, argument(given[i]));
      post("call", { f, args, id });
    }
    const got = answer as Answer | undefined;
    answer = undefined;
    if (!got) return new Wait((resolve, refuse) => apply(set, promises, id, { resolve, reject: refuse }));
    return "result" in got ? mirror(got.result) : reject(new Failure(got.error));
  };

  listen("expose", ({ name, api }) => own(window, name, mirror(api)));
  listen("answer", (detail) => {
    answer = detail;
  });
  const settle = ({ id, value, error }: Line["settle"]) => {
    const made = apply(get, promises, id) as ReturnType<typeof promises.get>;
    apply(remove, promises, id);
    if (error === undefined) made?.resolve(value);
    else made?.reject(new Failure(error));
  };
  listen("settle", settle);
  listen("packedSettle", (text) => {
    const blank = text.indexOf(" ");
    const { result, error } = wire.unpack(text.slice(blank + 1)) as { result?: unknown; error?: string };
    settle({ id: +text.slice(0, blank), value: result, error });
  });
  listen("callback", ({ callback, args }) => {
    const f = apply(get, callbacks, callback) as ((...args: unknown[]) => void) | undefined;
    f?.(...args);
  });
  window.dispatchEvent(new MouseEvent(secret, { relatedTarget: line }));
}
