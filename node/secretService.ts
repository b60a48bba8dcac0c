/**
 * The questions that Linux's credential service puts to the user in a dialog of its own: the password for a new
 * keyring, and that of a locked one. The native library would ask on a thread that the process can't end without.
 */
import type { EventEmitter } from "node:events";
import * as dbus from "dbus-next";

const SERVICE = "org.freedesktop.secrets";
const ROOT = "/org/freedesktop/secrets";
const DEFAULT_KEYRING = `${ROOT}/aliases/default`;
const NOTHING = "/";

interface Prompt extends dbus.ClientInterface {
  Prompt(windowId: string): Promise<void>;
}

/** An open connection keeps the process alive, and a burst of questions should need one only. */
const IDLE_MS = 20;

function connect() {
  const bus = dbus.sessionBus();
  const waiting = new Set<(failure: Error) => void>();
  function forget() {
    if (connection?.bus === bus) connection = undefined;
  }
  function fail() {
    forget();
    for (const reject of waiting) reject(new Error("The session bus can't be reached."));
  }
  // Without a listener a bus that is not there would end the process.
  (bus as EventEmitter).on("error", fail);
  // The library has no public word for a bus that ends while its user thinks about an answer.
  (bus as unknown as { _connection: EventEmitter })._connection.on("end", fail);
  return {
    bus,
    waiting,
    closeWhenIdle: () =>
      setTimeout(() => {
        if (waiting.size > 0) return;
        forget();
        bus.disconnect();
      }, IDLE_MS),
  };
}

let connection: ReturnType<typeof connect> | undefined;

/** One connection serves all questions of a moment. */
function withBus<T>(task: (bus: dbus.MessageBus) => Promise<T>): Promise<T> {
  return new Promise((resolve, reject) => {
    connection ??= connect();
    const { bus, waiting, closeWhenIdle } = connection;
    waiting.add(reject);
    task(bus)
      .then(resolve, reject)
      .finally(() => {
        waiting.delete(reject);
        if (waiting.size === 0) closeWhenIdle();
      });
  });
}

async function call<Body extends unknown[]>(
  bus: dbus.MessageBus,
  request: Omit<dbus.MessageLike, "destination">,
): Promise<Body> {
  const message = {
    destination: SERVICE,
    path: ROOT,
    interface: "org.freedesktop.Secret.Service",
    ...request,
  };
  return ((await bus.call(new dbus.Message(message)))?.body ?? []) as Body;
}

/** Shows a prompt. False when the user sent it away. */
async function confirm(bus: dbus.MessageBus, path: string): Promise<boolean> {
  if (path === NOTHING) return true;
  const prompt = (await bus.getProxyObject(SERVICE, path)).getInterface<Prompt>(
    "org.freedesktop.Secret.Prompt",
  );
  return new Promise((resolve, reject) => {
    prompt.once("Completed", (dismissed) => resolve(dismissed !== true));
    prompt.Prompt("").catch(reject);
  });
}

/**
 * A session that never stored a secret has no keyring. Answers whether there is one now: right after its start, the service
 * may have made it a moment ago.
 */
export const ensureDefaultKeyring = (): Promise<boolean> =>
  withBus(async (bus) => {
    const [existing] = await call<[string]>(bus, { member: "ReadAlias", signature: "s", body: ["default"] });
    if (existing !== NOTHING) return true;
    const label = { "org.freedesktop.Secret.Collection.Label": new dbus.Variant("s", "Default keyring") };
    const body = [label, "default"];
    const [, prompt] = await call<[string, string]>(bus, {
      member: "CreateCollection",
      signature: "a{sv}s",
      body,
    });
    return confirm(bus, prompt);
  }).catch(() => false);

/** False also without a service or a keyring. */
export const isDefaultKeyringLocked = (): Promise<boolean> =>
  withBus(async (bus) => {
    const [locked] = await call<[dbus.Variant]>(bus, {
      path: DEFAULT_KEYRING,
      interface: "org.freedesktop.DBus.Properties",
      member: "Get",
      signature: "ss",
      body: ["org.freedesktop.Secret.Collection", "Locked"],
    });
    return locked.value === true;
  }).catch(() => false);

/** Asks the user for the keyring's password. Answers whether it is open now. */
export const unlockDefaultKeyring = (): Promise<boolean> =>
  withBus(async (bus) => {
    const [, prompt] = await call<[string[], string]>(bus, {
      member: "Unlock",
      signature: "ao",
      body: [[DEFAULT_KEYRING]],
    });
    return confirm(bus, prompt);
  }).catch(() => false);
