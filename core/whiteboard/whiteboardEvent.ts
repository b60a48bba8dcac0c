/**
 * One event of a shared whiteboard as an outside source hands it over: checked to the last field, and copied so
 * that nothing of the source stays in it. The first rule that is broken ends the check with a sentence that
 * names the field.
 */

export type JsonValue =
  null | boolean | number | string | readonly JsonValue[] | { readonly [key: string]: JsonValue };

export interface WhiteboardOperation {
  readonly path: string;
  readonly value: JsonValue;
  readonly delete?: boolean;
}

interface Payloads {
  snapshot: { readonly operations: readonly WhiteboardOperation[] };
  update: { readonly operations: readonly WhiteboardOperation[] };
  presence: {
    readonly participantId: string;
    readonly displayName: string;
    readonly cursor?: { readonly x: number; readonly y: number };
  };
  status: { readonly state: string; readonly reason?: string };
}
type EventType = keyof Payloads;

/**
 * Looking the mapped type up by its own keys turns it into a union of one shape per event type, so
 * a check of `type` also narrows `payload`.
 */
export type WhiteboardEvent = {
  [T in EventType]: {
    readonly boardId: string;
    readonly type: T;
    readonly sequence: number;
    readonly payload: Payloads[T];
  };
}[EventType];

/**
 * Counted for each list and each object by itself, not for the event as a whole.
 */
const MAX_ENTRIES = 256;
/**
 * The value of an operation is at depth 0. `[[[[1]]]]` passes, since the 1 is at depth 4; one more
 * pair of brackets puts it at 5 and is refused.
 */
const MAX_DEPTH = 4;

type Fields = Record<string, unknown>;

/**
 * Arrays, dates, maps and instances of classes have another prototype and fail. An object made
 * with a null prototype passes.
 */
function isPlain(value: unknown): value is Fields {
  if (typeof value !== "object" || value === null) return false;
  const prototype: unknown = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}

function plain(value: unknown, message: string): Fields {
  if (!isPlain(value)) throw new Error(message);
  return value;
}

function onlyFields(value: Fields, field: string, allowed: readonly string[]): void {
  if (Object.keys(value).some((name) => !allowed.includes(name)))
    throw new Error(`${field} contains an unsupported field`);
}

/**
 * The length is in UTF-16 units. An empty string fails wherever this is asked, so an empty
 * `reason` is an error and not the same as none.
 */
function bounded(value: unknown, field: string, max: number): string {
  if (typeof value !== "string" || value.length < 1 || value.length > max)
    throw new Error(`${field} must be a bounded string`);
  return value;
}

function finite(value: unknown, field: string): number {
  if (typeof value !== "number" || !Number.isFinite(value)) throw new Error(`${field} must be finite`);
  return value;
}

/**
 * Builds a new value from the leaves up. `field` grows on the way down, so that an error can name
 * a place such as `payload.operations[3].value.points[0]`.
 */
function jsonValue(value: unknown, field: string, depth = 0): JsonValue {
  if (depth > MAX_DEPTH) throw new Error(`${field} contains an unsupported value`);
  if (value === null || typeof value === "boolean") return value;
  if (typeof value === "string") return bounded(value, field, 4_096);
  if (typeof value === "number") return finite(value, field);
  if (Array.isArray(value)) {
    if (value.length > MAX_ENTRIES) throw new Error(`${field} has too many entries`);
    // `Array.from` visits the holes of a sparse list too, as undefined, which is then refused.
    // `map` would skip them and leave them in the copy.
    return Array.from(value, (entry, at) => jsonValue(entry, `${field}[${at}]`, depth + 1));
  }
  if (typeof value !== "object") throw new Error(`${field} contains an unsupported value`);
  const entries = Object.entries(plain(value, `${field} must be plain JSON`));
  if (entries.length > MAX_ENTRIES) throw new Error(`${field} has too many fields`);
  // Unlike an assignment, this makes even "__proto__" a field like any other.
  return Object.fromEntries(
    entries.map(([key, entry]) => [
      bounded(key, `${field} key`, 128),
      jsonValue(entry, `${field}.${key}`, depth + 1),
    ]),
  );
}

/**
 * `value` is required even where `delete` is true: undefined is no JSON value, while null would
 * pass.
 */
function operationOf(value: unknown, field: string): WhiteboardOperation {
  const operation = plain(value, `${field} must be an object`);
  onlyFields(operation, field, ["path", "value", "delete"]);
  const path = bounded(operation.path, `${field}.path`, 128);
  const content = jsonValue(operation.value, `${field}.value`);
  // An absent `delete` stays absent in the copy, and a false one is kept as false.
  if (operation.delete === undefined) return { path, value: content };
  if (typeof operation.delete !== "boolean") throw new Error(`${field}.delete must be boolean`);
  return { path, value: content, delete: operation.delete };
}

function changes(payload: Fields): Payloads["update"] {
  const { operations } = payload;
  if (!Array.isArray(operations) || operations.length > MAX_ENTRIES)
    throw new Error("payload.operations must be a bounded operation list");
  return { operations: Array.from(operations, (one, at) => operationOf(one, `payload.operations[${at}]`)) };
}

/**
 * The type asks for an entry for each key of `Payloads`, so a new event type does not compile
 * until it has one here. `fields` is checked before `read` runs, which therefore has only the
 * values to check.
 */
const PAYLOADS: { [T in EventType]: { fields: readonly string[]; read(payload: Fields): Payloads[T] } } = {
  snapshot: { fields: ["operations"], read: changes },
  update: { fields: ["operations"], read: changes },
  presence: {
    fields: ["participantId", "displayName", "cursor"],
    read({ participantId, displayName, cursor }) {
      const person = {
        participantId: bounded(participantId, "payload.participantId", 128),
        displayName: bounded(displayName, "payload.displayName", 256),
      };
      // Only undefined counts as no cursor; null goes on and fails as not plain.
      if (cursor === undefined) return person;
      const { x, y } = plain(cursor, "payload.cursor must be plain JSON");
      return { ...person, cursor: { x: finite(x, "payload.cursor.x"), y: finite(y, "payload.cursor.y") } };
    },
  },
  status: {
    fields: ["state", "reason"],
    read({ state, reason }) {
      const status = { state: bounded(state, "payload.state", 32) };
      return reason === undefined ? status : { ...status, reason: bounded(reason, "payload.reason", 512) };
    },
  },
};

/**
 * `in` would also find inherited names, and "constructor" is short enough to get this far.
 */
const isEventType = (type: string): type is EventType => Object.hasOwn(PAYLOADS, type);

export function normalizeWhiteboardEvent(input: unknown): WhiteboardEvent {
  const event = plain(input, "whiteboard event must be plain JSON");
  const boardId = bounded(event.boardId, "boardId", 128);
  if (!/^[A-Za-z0-9_-]+$/.test(boardId)) throw new Error("boardId contains unsupported characters");
  const type = bounded(event.type, "type", 16);
  if (!isEventType(type)) throw new Error("unsupported whiteboard event type");
  const { sequence } = event;
  // Nothing is converted: "5" fails, as do 1.5 and 2 ** 53, while 0 passes. The cast is there
  // because `isSafeInteger` does not narrow the type.
  if (!Number.isSafeInteger(sequence) || (sequence as number) < 0)
    throw new Error("sequence must be a non-negative integer");
  const payload = plain(event.payload, "payload must be plain JSON");
  onlyFields(payload, "payload", PAYLOADS[type].fields);
  // Freezing reaches one level, so it is done for the payload and for the event; what lies deeper
  // is held by its readonly types alone.
  const read = Object.freeze(PAYLOADS[type].read(payload));
  return Object.freeze({ boardId, type, sequence, payload: read }) as WhiteboardEvent;
}
