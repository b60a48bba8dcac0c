/** The part of the stream library that is used here. */
declare module "udx-native" {
  import type { Duplex } from "node:stream";

  export interface UdxAddress {
    readonly host: string;
    readonly port: number;
  }

  export interface UdxSocket {
    bind(port: number, host: string): void;
    address(): UdxAddress | null;
    /**
     * Returns nothing, so a sender does not learn whether the datagram left or arrived; whoever
     * needs an answer has to repeat it.
     */
    trySend(datagram: Uint8Array, port: number, host: string): void;
    close(): Promise<void>;
    on(event: "message", listener: (datagram: Buffer, from: UdxAddress) => void): this;
  }

  export interface UdxStream extends Duplex {
    readonly remoteHost: string | null;
    readonly remotePort: number;
    /**
     * `remoteId` is the number that the other side gave to its own `createStream`, so both must
     * know each other's id beforehand.
     */
    connect(socket: UdxSocket, remoteId: number, port: number, host: string): void;
  }

  export default class UDX {
    createSocket(): UdxSocket;
    createStream(id: number): UdxStream;
  }
}
