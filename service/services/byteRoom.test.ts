/*
 * Checks when a body enters the room, waits, is refused or is cut, and when its room is free
 * again. Each test has a room of its own, as the accounting lives in it. The first two move a
 * faked clock by hand, because a refusal takes a minute and a cut five seconds.
 */
import { setImmediate as nextTurn } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { type Arrival, createByteRoom, streamInRoom } from "./byteRoom.ts";

const MB = 1_024 * 1_024;

test("an account's uploads wait for each other and never for long, and nobody else waits for them", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const room = createByteRoom();
  const entered: string[] = [];
  const enter = (accountId: string, bytes: number) =>
    room.enter(accountId, bytes).then((release) => {
      entered.push(accountId);
      return release;
    });
  const first = await enter("ada", 64 * MB);
  await enter("ada", 64 * MB);
  // Ada already holds 128 MB, so both wait. Once `first` frees 64 MB, the 1 MB enters, and 65 + 64
  // is still over her limit.
  const third = enter("ada", 1 * MB);
  const fourth = enter("ada", 64 * MB);
  await enter("ben", 64 * MB);
  expect(entered).toEqual(["ada", "ada", "ben"]);
  first();
  await third;
  expect(entered).toHaveLength(4);
  const refused = expect(fourth).rejects.toMatchObject({ status: 429 });
  await vi.advanceTimersByTimeAsync(60_000);
  await refused;
});

test("uploads that never end make room for whoever brings less", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const room = createByteRoom();
  const cut: string[] = [];
  const open = async (accountId: string, bytes: number) => {
    const arrival: Arrival = {};
    const release = await room.enter(accountId, bytes, arrival);
    arrival.cut = () => {
      cut.push(accountId);
      release();
    };
  };
  // Eight times 64 MB fill all 512. After 3 s no body counts as slow; after 5 s one of a's is cut,
  // since a holds 128 MB against ben's 5.
  for (const account of ["a", "b", "c", "d"]) for (const _ of [1, 2]) await open(account, 64 * MB);
  const ben = open("ben", 5 * MB);
  await vi.advanceTimersByTimeAsync(3_000);
  expect(cut).toEqual([]);
  await vi.advanceTimersByTimeAsync(3_000);
  await ben;
  expect(cut).toEqual(["a"]);
  await open("cleo", 30 * MB);
  await open("dora", 60 * MB);
  expect(cut).toEqual(["a", "b"]);
});

test("a body of unknown length keeps no more room than it has turned out to need", async () => {
  const room = createByteRoom();
  const arrivals = Array.from({ length: 4 }, (): Arrival => ({}));
  const releases = await Promise.all(arrivals.map((arrival) => room.enter("ada", 32 * MB, arrival)));
  const fifth = room.enter("ada", 32 * MB);
  // One shrunk body is not enough: 96 MB and 2,000 bytes are still held, and 32 MB more would pass
  // 128 MB by those 2,000 bytes.
  arrivals[0]?.weigh?.(2_000);
  expect(await Promise.race([fifth.then(() => "entered"), nextTurn("waits")])).toBe("waits");
  arrivals[1]?.weigh?.(2_000);
  (await fifth)();
  for (const release of releases) release();
  // The whole 128 MB fits only if nothing of the earlier bodies is still counted, so each release
  // must free the shrunk size.
  await room.enter("ada", 128 * MB);
});

test("a reply keeps its room until it has been read", async () => {
  const room = createByteRoom();
  let count = 0;
  async function answer() {
    const departure: Arrival = {};
    const release = await room.enter("ada", 100 * MB, departure);
    count++;
    return new Response(streamInRoom(new ArrayBuffer(2 * MB), { departure, release }));
  }
  const first = await answer();
  // Twice 100 MB is over one account's limit, so this waits until the first reply's last piece has
  // been read.
  const second = answer();
  await nextTurn();
  expect(count).toBe(1);
  await first.arrayBuffer();
  await second;
});
