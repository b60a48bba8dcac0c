/** A WebSocket of JSON frames that reconnects, ever more slowly, until its owner closes it. */
import type { ClientFrame, WhiteboardSocketMessage } from "#common/people/whiteboards.ts";

export type ConnectionState = "open" | "closed" | "reconnecting";

export interface WhiteboardSocketOptions {
  url: string;
  onMessage?(frame: WhiteboardSocketMessage): void;
  onOpen?(socket: WebSocket): void;
  onClose?(): void;
  onStateChange?(state: ConnectionState): void;
}

const BASE_MS = 1_000;
const CAP_MS = 30_000;
const JITTER = 0.2;

export function createWhiteboardSocket({
  url,
  onMessage,
  onOpen,
  onClose,
  onStateChange,
}: WhiteboardSocketOptions) {
  let socket: WebSocket;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let reconnects = 0;
  let isClosedByOwner = false;

  function connect(): void {
    socket = new WebSocket(url);
    socket.onopen = () => {
      reconnects = 0;
      onStateChange?.("open");
      onOpen?.(socket);
    };
    socket.onmessage = ({ data }) => {
      try {
        if (typeof data === "string") onMessage?.(JSON.parse(data));
      } catch {
        // A frame that can't be read is dropped.
      }
    };
    socket.onclose = () => {
      onStateChange?.("closed");
      onClose?.();
      if (isClosedByOwner) return;
      const delay = Math.min(BASE_MS * 2 ** reconnects++, CAP_MS) * (1 + (Math.random() - 0.5) * 2 * JITTER);
      onStateChange?.("reconnecting");
      timer = setTimeout(connect, delay);
    };
  }
  connect();

  return {
    /** Without an open socket the frame is dropped. */
    send(frame: ClientFrame): void {
      if (socket.readyState === WebSocket.OPEN) socket.send(JSON.stringify(frame));
    },
    /** For a line that seems dead: the browser itself can take a quarter of an hour to notice. */
    restart: (): void => socket.close(),
    close(): void {
      isClosedByOwner = true;
      clearTimeout(timer);
      socket.close();
    },
  };
}
