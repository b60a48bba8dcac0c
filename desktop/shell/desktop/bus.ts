/** A message bus of the desktop, or none: servers and small systems have no bus, and that is no failure. */
import type { EventEmitter } from "node:events";
import { setTimeout as sleep } from "node:timers/promises";
import * as dbus from "dbus-next";

/**
 * The fields are named as in a D-Bus match rule, because listen writes each entry into the rule as
 * key='value'.
 */
export interface Signal {
  sender: string;
  path: string;
  interface: string;
  member: string;
}

export interface Bus {
  /**
   * Resolves with the reply's values, an empty list if there are none. Rejects on an error reply
   * or after PATIENCE milliseconds.
   */
  call(
    destination: string,
    path: string,
    method: `${string}.${string}`,
    signature?: string,
    body?: unknown[],
  ): Promise<unknown[]>;
  listen(signal: Signal, f: (body: unknown[]) => void): Promise<void>;
  close(): void;
}

const PATIENCE = 2_000;

export async function openBus(kind: "session" | "system"): Promise<Bus | undefined> {
  // An empty address counts as none, too.
  if (kind === "session" && !process.env.DBUS_SESSION_BUS_ADDRESS) return undefined;
  let bus: dbus.MessageBus;
  try {
    bus = kind === "session" ? dbus.sessionBus() : dbus.systemBus();
  } catch {
    return undefined;
  }
  // The first of the three outcomes decides; later calls of resolve change nothing. The timer is
  // unreferenced, so it does not keep the process running.
  const connected = await new Promise<boolean>((resolve) => {
    // Stays for good: a bus that ends later must not end the application.
    (bus as EventEmitter).on("error", () => resolve(false));
    bus.on("connect", () => resolve(true));
    setTimeout(() => resolve(false), PATIENCE).unref();
  });
  if (!connected) return undefined;

  const call: Bus["call"] = async (destination, path, method, signature = "", body = []) => {
    // The last dot parts interface and member: org.freedesktop.DBus.AddMatch becomes
    // org.freedesktop.DBus and AddMatch.
    const dot = method.lastIndexOf(".");
    const message = new dbus.Message({
      destination,
      path,
      interface: method.slice(0, dot),
      member: method.slice(dot + 1),
      signature,
      body,
    });
    // Losing the race does not cancel the call; an answer that comes later is dropped.
    const reply = await Promise.race([
      bus.call(message),
      sleep(PATIENCE, undefined, { ref: false }).then(() =>
        Promise.reject(new Error(`${method}: no answer`)),
      ),
    ]);
    return reply?.body ?? [];
  };

  return {
    call,
    async listen(signal, f) {
      const rule = Object.entries(signal).map(([key, value]) => `${key}='${value}'`);
      // The sender is left to the match rule: a message carries its sender's unique name, such as
      // :1.5, which would not equal the well-known name given here.
      const isIt = ({ path, interface: from, member }: dbus.Message) =>
        path === signal.path && from === signal.interface && member === signal.member;
      // Added before the rule is requested, so that no signal falls between the two. The
      // connection's other messages pass here as well, hence the check.
      bus.on("message", (message: dbus.Message) => {
        if (isIt(message)) f(message.body);
      });
      await call("org.freedesktop.DBus", "/org/freedesktop/DBus", "org.freedesktop.DBus.AddMatch", "s", [
        `type='signal',${rule.join()}`,
      ]);
    },
    close: () => bus.disconnect(),
  };
}

/** Whether the browser may keep its key in the keyring without waiting for the user to unlock it. */
export async function isKeyringOpen(bus: Bus | undefined): Promise<boolean> {
  try {
    const reply = await bus?.call(
      "org.freedesktop.secrets",
      "/org/freedesktop/secrets/aliases/default",
      "org.freedesktop.DBus.Properties.Get",
      "ss",
      ["org.freedesktop.Secret.Collection", "Locked"],
    );
    // Properties.Get wraps its result in a variant, so the flag sits in value. Only a plain false
    // counts as open; no bus or an odd reply gives false.
    return (reply?.[0] as { value?: unknown } | undefined)?.value === false;
  } catch {
    return false;
  }
}
