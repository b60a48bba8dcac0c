/**
 * A Linux session that never stored a secret has no keyring to put one in. The credential service makes one
 * when asked, and asks the user for its password in a dialog of its own.
 */
import dbus from "dbus-next";

interface SecretService extends dbus.ClientInterface {
  ReadAlias(name: string): Promise<string>;
  CreateCollection(properties: Record<string, dbus.Variant>, alias: string): Promise<[string, string]>;
}
interface Prompt extends dbus.ClientInterface {
  Prompt(windowId: string): Promise<void>;
}

const SERVICE = "org.freedesktop.secrets";
const NOTHING = "/";

/** The object that a prompt leads to, or undefined when the user sent the prompt away. */
async function answerTo(bus: dbus.MessageBus, path: string): Promise<string | undefined> {
  const object = await bus.getProxyObject(SERVICE, path);
  const prompt = object.getInterface<Prompt>("org.freedesktop.Secret.Prompt");
  return new Promise((resolve, reject) => {
    prompt.once("Completed", (dismissed: boolean, result: dbus.Variant) =>
      resolve(dismissed ? undefined : String(result.value)),
    );
    prompt.Prompt("").catch(reject);
  });
}

/** Whether there is a default keyring now that was missing before. */
export async function createDefaultKeyring(): Promise<boolean> {
  const bus = dbus.sessionBus();
  try {
    // Without a listener a bus that is not there would end the process.
    const lost = new Promise<never>((_resolve, reject) => bus.on("error", reject));
    lost.catch(() => {});
    const create = async () => {
      const object = await bus.getProxyObject(SERVICE, "/org/freedesktop/secrets");
      const service = object.getInterface<SecretService>("org.freedesktop.Secret.Service");
      if ((await service.ReadAlias("default")) !== NOTHING) return false;
      const label = { "org.freedesktop.Secret.Collection.Label": new dbus.Variant("s", "Default keyring") };
      const [collection, prompt] = await service.CreateCollection(label, "default");
      return collection !== NOTHING || (await answerTo(bus, prompt)) !== undefined;
    };
    return await Promise.race([create(), lost]);
  } catch {
    return false;
  } finally {
    bus.disconnect();
  }
}
