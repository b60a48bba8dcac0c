/** A board while its service's disk is full, and one whose participant asks for too much. */
import { once } from "node:events";
import { setTimeout as wait } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { WebSocket } from "ws";
import { register, startTestCloud, WEB } from "../../../testing/testCloud.ts";

type Frame = { type: string; message?: string; objects?: { text: string }[] };

/**
 * Starts a service of its own for each test, with one account and one empty board. Every call of
 * connect opens another socket for that same account and collects the frames it receives.
 */
async function openBoard() {
  const logged: string[] = [];
  const cloud = startTestCloud({ log: (line) => logged.push(line) });
  onTestFinished(cloud.close);
  const ada = await register(cloud, "ada@example.org");
  const { id } = (await ada.post("/v1/whiteboards", { title: "Board" })).body;
  const { origin } = await cloud.openLine();

  async function connect() {
    const socket = new WebSocket(`${origin.replace("http", "ws")}/ws/whiteboard/${id}`, {
      headers: { origin: WEB, cookie: ada.cookieHeader() },
    });
    const frames: Frame[] = [];
    // Set before waiting for the socket to open, so that no early frame is missed.
    socket.on("message", (data) => frames.push(JSON.parse(String(data))));
    await once(socket, "open");
    return {
      socket,
      frames,
      list: (type: string) => frames.filter((frame) => frame.type === type),
      send: (frame: object) => socket.send(JSON.stringify(frame)),
    };
  }
  return { cloud, logged, ada, id, connect };
}

test("what a full disk refuses stays on the board, also for who comes later, and is saved once there is room", async () => {
  const { cloud, logged, id, connect } = await openBoard();
  const countPages = () => cloud.db.pragma("page_count", { simple: true });
  const listSaved = () => cloud.db.prepare("SELECT id FROM whiteboard_blocks WHERE board_id = ?").all(id);
  // Forbids the database to grow beyond its present size, so the 120,000 characters below find no
  // room.
  cloud.db.pragma(`max_page_count = ${countPages()}`);
  const text = "Lamps ".repeat(20_000);
  const first = await connect();
  first.send({ type: "object_update", object_id: "a", data: { id: "a", type: "sticky", text } });
  await expect.poll(() => first.list("unsaved")[0]?.message).toContain("the disk is full");
  expect([first.list("saved"), listSaved(), logged.filter((line) => line.includes("whiteboard"))]).toEqual([
    [],
    [],
    [expect.stringContaining("full")],
  ]);
  // With nobody connected the board would normally leave memory; its unsaved block has to keep it
  // there.
  first.socket.close();
  await once(first.socket, "close");

  const second = await connect();
  await expect.poll(() => second.list("unsaved")).toHaveLength(1);
  // The text was never written, so this snapshot can only come from memory.
  second.send({ type: "get_snapshot" });
  await expect.poll(() => second.list("snapshot")[0]?.objects).toMatchObject([{ text }]);

  cloud.db.pragma("max_page_count = 1000000");
  // The last one to leave causes a save at once, now that there is room, without waiting for the
  // retry.
  second.socket.close();
  await expect.poll(listSaved).toEqual([{ id: "a" }]);
});

test("questions that come too fast get one snapshot, and an account has a limited number of connections", async () => {
  const { connect } = await openBoard();
  const first = await connect();
  for (let count = 0; count < 50; count++) first.send({ type: "get_snapshot" });
  // The first question is answered at once and the other 49 share a timer of about a second, so
  // only one snapshot is there after 300 ms.
  await wait(300);
  expect(first.list("snapshot")).toHaveLength(1);

  // Nineteen more make twenty, the most an account may have. The next one opens and is then closed
  // with "try again later".
  for (let count = 1; count < 20; count++) await connect();
  const { socket } = await connect();
  expect((await once(socket, "close"))[0]).toBe(1013);
});
