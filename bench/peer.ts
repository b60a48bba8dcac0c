/** The largest message between two nodes, beside the same pieces sent and answered over the bare stream library. */
import UDX from "udx-native";
import { LARGEST_MESSAGE } from "#core/sync/types.ts";
import { createTestDevice, removeTestDevice } from "#core/vault/testing/testDevice.ts";
import { createWsp3Loader } from "#core/wsp/loader.ts";
import { createWsp3Transport } from "#core/wsp/transport.ts";
import { peerEngine } from "#desktop/wsp3/engine.ts";
import { compare, type Row } from "./row.ts";

const HOST = "127.0.0.1";
const PIECES = 1_500;
const PIECE_BYTES = 32 * 1024;

function bareStreams() {
  const ends = [1, 2].map((id) => {
    const udx = new UDX();
    const socket = udx.createSocket();
    socket.bind(0, HOST);
    return { socket, stream: udx.createStream(id), port: socket.address()?.port ?? 0 };
  });
  const [near, far] = ends as [(typeof ends)[0], (typeof ends)[0]];
  near.stream.connect(near.socket, 2, far.port, HOST);
  far.stream.connect(far.socket, 1, near.port, HOST);

  let received = 0;
  far.stream.on("data", (chunk: Buffer) => {
    received += chunk.length;
    if (received < PIECE_BYTES) return;
    received -= PIECE_BYTES;
    far.stream.write(Buffer.from("ok"));
  });
  const piece = Buffer.alloc(PIECE_BYTES, 65);
  return {
    async send() {
      for (let sent = 0; sent < PIECES; sent++) {
        const answered = new Promise((resolve) => near.stream.once("data", resolve));
        near.stream.write(piece);
        await answered;
      }
    },
    async close() {
      for (const { stream } of ends) stream.destroy();
      await Promise.all(ends.map(({ socket }) => socket.close()));
    },
  };
}

export async function run(): Promise<Row[]> {
  const loadWsp3 = createWsp3Loader(async () => peerEngine);
  const [sender, receiver] = [createTestDevice(), createTestDevice()];
  const devices = [sender, receiver];
  await receiver.store.addHolder(
    (await receiver.store.ensurePersonalVault()).vaultId,
    await sender.asHolder(),
  );
  const [from, to] = await Promise.all(
    devices.map(({ store }) => createWsp3Transport({ vaultStore: store, loadWsp3, host: HOST })),
  );
  if (!from || !to) throw new Error("Two nodes are needed.");
  const deviceId = await from.dial({ host: HOST, port: to.port() });
  const empty = JSON.stringify({ type: "large", text: "" }).length;
  const message = { type: "large", text: "x".repeat(LARGEST_MESSAGE - empty) };
  const bare = bareStreams();
  const row = await compare(
    "largest message between two nodes",
    2,
    () => from.send(deviceId, message),
    () => bare.send(),
    5,
  );
  await Promise.all([from.close(), to.close(), bare.close()]);
  devices.forEach(removeTestDevice);
  return [row];
}
