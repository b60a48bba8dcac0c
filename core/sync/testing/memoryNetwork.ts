/** Several devices in one process: pairing and replication work over it as over a real network. */
import type { DeviceMessageHandler, DeviceTransport, TransportKind } from "../types.ts";

export interface MemoryNetwork {
  connect(deviceId: string): DeviceTransport;
  setOnline(deviceId: string, online: boolean): void;
  setKind(kind: TransportKind): void;
  /** Every message ever sent, delivered or not, as JSON text. */
  readonly packets: readonly string[];
}

/**
 * State of one connected device, shared by its transport, `setOnline` and `deliver`.
 */
interface Station {
  readonly listeners: Set<DeviceMessageHandler>;
  online: boolean;
}

export function createMemoryNetwork(): MemoryNetwork {
  const stations = new Map<string, Station>();
  const packets: string[] = [];
  let networkKind: TransportKind = "direct";
  // An id that was never connected counts as offline.
  const isOnline = (deviceId: string) => stations.get(deviceId)?.online === true;

  // True means that delivery has been scheduled, not that a handler has run or succeeded.
  function deliver(text: string, from: string, to: string): boolean {
    const target = stations.get(to);
    if (!target?.online || !isOnline(from)) return false;
    // Listeners are read when this runs, so one removed after the send hears nothing. Each gets
    // its own parsed copy, and the async wrapper turns a handler's throw into a rejection that is
    // dropped, so the other listeners still run.
    setImmediate(() => {
      for (const listener of target.listeners)
        (async () => listener(JSON.parse(text), from))().catch(() => undefined);
    });
    return true;
  }

  return {
    packets,
    setKind(kind) {
      networkKind = kind;
    },
    setOnline(deviceId, online) {
      const station = stations.get(deviceId);
      if (station) station.online = online;
    },
    connect(deviceId) {
      const station: Station = { listeners: new Set(), online: true };
      // Connecting an id again replaces its station, which starts online and without listeners.
      stations.set(deviceId, station);
      const send: DeviceTransport["send"] = async (to, message) => {
        const text = JSON.stringify(message);
        // Recorded before the online check, so `packets` also holds what `deliver` turns down.
        packets.push(text);
        return deliver(text, deviceId, to);
      };
      return {
        deviceId,
        kind: () => (isOnline(deviceId) ? networkKind : "none"),
        peers: () =>
          isOnline(deviceId) ? [...stations.keys()].filter((id) => id !== deviceId && isOnline(id)) : [],
        send,
        async broadcast(message) {
          // Goes through `send` for offline stations too, so each broadcast adds one packet for
          // every other station.
          for (const id of stations.keys()) if (id !== deviceId) await send(id, message);
        },
        onMessage(handler) {
          station.listeners.add(handler);
          return () => station.listeners.delete(handler);
        },
      };
    },
  };
}
