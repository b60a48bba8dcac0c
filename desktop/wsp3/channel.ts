/** Frames over a byte stream: a length and that many bytes, sealed once both sides have their keys. */
import { createCipheriv, createDecipheriv } from "node:crypto";
import type { UdxStream } from "udx-native";

const CIPHER = "chacha20-poly1305";
const TAG_BYTES = 16;
const LENGTH_BYTES = 4;
/** Until the peer has proved its identity it may not make us hold more than the handshake needs. */
const HANDSHAKE_FRAME = 16 * 1024;
export const LARGEST_FRAME = 4 * 1024 * 1024;

export interface TrafficKeys {
  readonly send: Uint8Array;
  readonly receive: Uint8Array;
}

export interface Channel {
  send(frame: Uint8Array): void;
  /** Seals every later frame of both directions. */
  secure(keys: TrafficKeys): void;
  /** From here on the peer is known, and its frames may be large. */
  trust(): void;
  /** The next frame alone; those after it wait. Fails when the stream ends first. */
  next(): Promise<Buffer>;
  /** Takes all frames from here on, those that waited first. */
  onFrame(listener: (frame: Buffer) => void): void;
  /** Resolves when the stream has taken what was sent. */
  drained(): Promise<void>;
  end(): void;
  readonly stream: UdxStream;
}

function nonceOf(counter: number): Buffer {
  const nonce = Buffer.alloc(12);
  nonce.writeBigUInt64LE(BigInt(counter), 4);
  return nonce;
}

export function createChannel(stream: UdxStream): Channel {
  let keys: TrafficKeys | undefined;
  let sent = 0;
  let received = 0;
  let largest = HANDSHAKE_FRAME;
  let listener: ((frame: Buffer) => void) | undefined;
  let draining: Promise<void> | undefined;
  let chunks: Buffer[] = [];
  let buffered = 0;

  function take(count: number): Buffer {
    const all = chunks.length === 1 ? (chunks[0] as Buffer) : Buffer.concat(chunks);
    chunks = all.length > count ? [all.subarray(count)] : [];
    buffered -= count;
    return all.subarray(0, count);
  }

  function open(frame: Buffer): Buffer {
    if (!keys) return frame;
    const decipher = createDecipheriv(CIPHER, keys.receive, nonceOf(received++), {
      authTagLength: TAG_BYTES,
    });
    decipher.setAuthTag(frame.subarray(-TAG_BYTES));
    return Buffer.concat([decipher.update(frame.subarray(0, -TAG_BYTES)), decipher.final()]);
  }

  let wanted: number | undefined;
  function pump(): void {
    try {
      while (listener && !stream.destroyed) {
        if (wanted === undefined) {
          if (buffered < LENGTH_BYTES) return;
          wanted = take(LENGTH_BYTES).readUInt32LE();
          if (wanted > largest || (keys && wanted < TAG_BYTES)) throw new Error("The peer sent a bad frame.");
        }
        if (buffered < wanted) return;
        const frame = take(wanted);
        wanted = undefined;
        listener(open(frame));
      }
    } catch (failure) {
      stream.destroy(failure as Error);
    }
  }

  stream.on("data", (chunk: Buffer) => {
    chunks.push(chunk);
    buffered += chunk.length;
    pump();
  });

  function drain(): Promise<void> {
    return new Promise((resolve) => {
      const done = () => {
        stream.off("drain", done);
        stream.off("close", done);
        draining = undefined;
        resolve();
      };
      stream.on("drain", done);
      stream.on("close", done);
    });
  }

  return {
    stream,
    send(frame) {
      const parts: Uint8Array[] = [frame];
      if (keys) {
        const cipher = createCipheriv(CIPHER, keys.send, nonceOf(sent++), { authTagLength: TAG_BYTES });
        parts[0] = cipher.update(frame);
        cipher.final();
        parts.push(cipher.getAuthTag());
      }
      const length = Buffer.alloc(LENGTH_BYTES);
      length.writeUInt32LE(parts.reduce((sum, part) => sum + part.length, 0));
      if (!stream.write(Buffer.concat([length, ...parts]))) draining ??= drain();
    },
    secure(trafficKeys) {
      keys = trafficKeys;
    },
    trust() {
      largest = LARGEST_FRAME;
    },
    next: () =>
      new Promise((resolve, reject) => {
        const ended = () => reject(new Error("The peer ended the connection."));
        if (stream.destroyed) return ended();
        stream.once("close", ended);
        listener = (frame) => {
          listener = undefined;
          stream.off("close", ended);
          resolve(frame);
        };
        pump();
      }),
    onFrame(every) {
      listener = every;
      pump();
    },
    drained: () => draining ?? Promise.resolve(),
    end: () => stream.end(),
  };
}
