/*
 * Feeds whiteboard events to `normalizeWhiteboardEvent` and checks both what it returns and what
 * it refuses. The helpers build a valid update event, of which each case changes just the part it
 * is about. The first test follows accepted events into their frozen copies, and the table pairs
 * refused ones with the full message, which names the path to the fault. Several limits are tried
 * from both sides, once in each test.
 */
import { expect, test } from "vitest";
import { normalizeWhiteboardEvent } from "./whiteboardEvent.ts";

const operation = { path: "a", value: 1 };
/**
 * `changes` is spread last, so it can replace any field, `type` included, or add one that does not
 * belong.
 */
const event = (payload: unknown, changes = {}) => ({
  boardId: "b-1",
  type: "update",
  sequence: 0,
  payload,
  ...changes,
});
const withValue = (value: unknown) => event({ operations: [{ path: "a", value }] });
const person = { participantId: "p", displayName: "Ada" };

test("an event is copied without what does not belong to it, and cannot be changed", () => {
  // `JSON.parse` makes `__proto__` an ordinary own key; in an object literal the same text would
  // set the prototype instead.
  const value = JSON.parse('{"__proto__": {"x": [1, "two", null, {"three": true}]}}');
  const input = event({ operations: [{ path: "a", value, delete: false }] }, { sentBy: "x" });
  const copy = normalizeWhiteboardEvent(input);
  expect(copy).toEqual(event({ operations: [{ path: "a", value, delete: false }] }));
  // The JSON texts also show the order of the keys, which `toEqual` passes over.
  expect(JSON.stringify(copy.payload)).toBe(JSON.stringify(input.payload));
  expect([Object.isFrozen(copy), Object.isFrozen(copy.payload), copy.payload === input.payload]).toEqual([
    true,
    true,
    false,
  ]);
  // An extra `z` in the cursor is dropped in silence, whereas an extra field beside `operations`
  // is refused in the table below.
  const moved = event({ ...person, cursor: { x: 1, y: 2, z: 3 } }, { type: "presence" });
  expect(normalizeWhiteboardEvent(moved).payload).toEqual({ ...person, cursor: { x: 1, y: 2 } });
  // Five nested arrays pass as long as the innermost is empty; the table puts a 1 into it, one
  // level deeper, and that is refused.
  expect(normalizeWhiteboardEvent(withValue([[[[[]]]]])).type).toBe("update");
  // 256 operations are the most that pass, and they may repeat the same path.
  expect(() => normalizeWhiteboardEvent(event({ operations: Array(256).fill(operation) }))).not.toThrow();
});

// The rows for `boardId`, `type` and `sequence` carry an empty payload and still expect the outer
// field to be named, so those are checked first. 2 ** 53 is a whole number, but the first beyond
// the safe integers. "toString" would be found by a careless lookup of the type in a plain object,
// through its prototype.
test.each([
  [[], "whiteboard event must be plain JSON"],
  [event({}, { boardId: "a b" }), "boardId contains unsupported characters"],
  [event({}, { boardId: "b".repeat(129) }), "boardId must be a bounded string"],
  [event({}, { type: "Update" }), "unsupported whiteboard event type"],
  [event({}, { type: "toString" }), "unsupported whiteboard event type"],
  [event({}, { sequence: 2 ** 53 }), "sequence must be a non-negative integer"],
  [event({}, { sequence: 1.5 }), "sequence must be a non-negative integer"],
  [event(new Date()), "payload must be plain JSON"],
  [event({ operations: [], more: 1 }), "payload contains an unsupported field"],
  [event({ operations: Array(257).fill(operation) }), "payload.operations must be a bounded operation list"],
  [event({ operations: [operation, null] }), "payload.operations[1] must be an object"],
  [event({ operations: [{ ...operation, by: 1 }] }), "payload.operations[0] contains an unsupported field"],
  [event({ operations: [{ ...operation, delete: "no" }] }), "payload.operations[0].delete must be boolean"],
  [event({ operations: [{ path: "a" }] }), "payload.operations[0].value contains an unsupported value"],
  [
    withValue({ items: [{ name: "" }] }),
    "payload.operations[0].value.items[0].name must be a bounded string",
  ],
  [withValue({ "": 1 }), "payload.operations[0].value key must be a bounded string"],
  [withValue(Number.POSITIVE_INFINITY), "payload.operations[0].value must be finite"],
  [withValue([[[[[1]]]]]), "payload.operations[0].value[0][0][0][0][0] contains an unsupported value"],
  [withValue(10n), "payload.operations[0].value contains an unsupported value"],
  [withValue(new Map()), "payload.operations[0].value must be plain JSON"],
  [withValue(Array(257).fill(1)), "payload.operations[0].value has too many entries"],
  [event({ participantId: "p" }, { type: "presence" }), "payload.displayName must be a bounded string"],
  [event({ ...person, cursor: { x: 1, y: "2" } }, { type: "presence" }), "payload.cursor.y must be finite"],
  [
    event({ state: "s", reason: "r".repeat(513) }, { type: "status" }),
    "payload.reason must be a bounded string",
  ],
])("%# is refused: %s", (input, message) => {
  // Given an Error, `toThrow` compares the whole message; a bare string would also match a part of
  // it.
  expect(() => normalizeWhiteboardEvent(input)).toThrow(new Error(message));
});
