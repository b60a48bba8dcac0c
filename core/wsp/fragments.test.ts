/*
 * Checks how messages are cut into pieces and joined again, and the limits that hold while pieces
 * are waiting. The joiner gets its clock as a function, so the tests move time by hand. Sizes are
 * chosen to stop just short of completing a message or just past a limit.
 */
import { expect, test } from "vitest";
import { LARGEST_MESSAGE } from "../sync/types.ts";
import { createMessageJoiner, cutMessage, type SyncFragment } from "./fragments.ts";

const cut = (message: unknown) => [...cutMessage(message)];

test("pieces join in any order and however often they come", () => {
  const join = createMessageJoiner(() => 0);
  // Nine bytes, 9,000 times, make four pieces, and the first cut falls inside a "€". The joiner
  // must therefore put bytes together before it decodes them.
  const message = { type: "t", text: "ä€😀".repeat(9_000) };
  const pieces = cut(message);
  expect(pieces.length).toBeGreaterThan(2);
  const [last, ...rest] = pieces.toReversed() as [SyncFragment, ...SyncFragment[]];
  for (const piece of [...rest, ...rest]) expect(join("peer", piece)).toBeUndefined();
  // The same id from another peer opens a message of its own, so it completes nothing.
  expect(join("other", last)).toBeUndefined();
  expect(join("peer", last)).toEqual({ message });
});

test("what is no fragment, and what does not form a message, is refused", () => {
  const join = createMessageJoiner(() => 0);
  const good = { id: "a", i: 0, n: 2, d: "" };
  // The limits are passed by one: 65 characters of id where 64 may be, or piece 2 of 2, as pieces
  // count from 0.
  const bad = [
    null,
    [],
    { ...good, id: "x".repeat(65) },
    { ...good, i: 2 },
    { ...good, i: -1 },
    { ...good, i: 0.5 },
    { ...good, n: 0 },
    { ...good, n: 1_501 },
    { ...good, d: "x".repeat(32_769) },
    { id: "a", i: 0, n: 1 },
  ];
  for (const fragment of bad)
    expect(() => join("peer", fragment), JSON.stringify(fragment)).toThrow("E_BAD_FRAGMENT");
  expect(join("peer", good)).toBeUndefined();
  // "a" was opened with two pieces, and the count may not change afterwards.
  expect(() => join("peer", { ...good, n: 3 })).toThrow("E_BAD_FRAGMENT");
  expect(() => join("peer", { ...good, id: "b", n: 1, d: "e3s=" })).toThrow("E_BAD_MESSAGE");
});

test("a peer keeps eight messages open, all peers together a fixed amount, and none for ever", () => {
  let now = 0;
  const join = createMessageJoiner(() => now);
  const first = (id: number | string, d = "") => ({ id: `${id}`, i: 0, n: 1_500, d });
  for (let id = 0; id < 8; id++) join("peer", first(id));
  expect(() => join("peer", first(8))).toThrow("E_TOO_MANY_PENDING");
  // A further piece of an open message is no ninth message, so it is taken.
  join("peer", { ...first(0), i: 1 });
  // One millisecond over the limit drops all eight.
  now += 60_001;
  join("peer", first(8));

  const piece = "A".repeat(32_768);
  const fill = () => {
    // Only the refusal ends this loop. A piece costs 24,576 bytes and 128 more, so 128 MiB are
    // full during the fourth peer. Sending 1,499 of 1,500 pieces keeps every message open.
    for (let peer = 0; ; peer++)
      for (let i = 0; i < 1_499; i++) join(`${peer}`, { ...first("x", piece), i }, { holdsVault: true });
  };
  expect(fill).toThrow("E_TOO_MANY_PENDING");
  now += 60_001;
  join("late", first("y", piece));
});

test("a message that keeps coming is not dropped, however long it takes", () => {
  let now = 0;
  const join = createMessageJoiner(() => now);
  const message = { text: "x".repeat(100_000) };
  const joined = cut(message).map((piece) => {
    // Five pieces take over three minutes, but no gap exceeds 60 seconds.
    now += 50_000;
    return join("peer", piece);
  });
  expect(joined.at(-1)).toEqual({ message });
});

test("strangers take no room from the user's devices, nor from a device that is pairing", () => {
  const join = createMessageJoiner(() => 0);
  const d = "A".repeat(32_768);
  // Each stranger pushes out the one before, then fails on its own pieces at the 1,019th.
  for (let peer = 0; peer < 6; peer++)
    expect(() => {
      for (let i = 0; i < 1_499; i++) join(`stranger ${peer}`, { id: "x", i, n: 1_500, d });
    }).toThrow("E_TOO_MANY_PENDING");
  const arrives = (peerId: string, bytes: number, holdsVault: boolean) =>
    cut("x".repeat(bytes)).some((piece) => join(peerId, piece, { holdsVault }));
  // The two quotes of the JSON text bring this to exactly the largest size.
  expect(arrives("laptop", LARGEST_MESSAGE - 2, true)).toBe(true);
  // This peer counts as a stranger too, so the last stranger's message must give way.
  expect(arrives("granting device", LARGEST_MESSAGE / 2 + 1_000_000, false)).toBe(true);
});
