/** Native notifications over the session bus, with the click on one of ours. */
import * as dbus from "dbus-next";
import type { Shell } from "#core/shell/types.ts";
import type { Bus } from "./bus.ts";

const NAME = "org.freedesktop.Notifications";
const PATH = "/org/freedesktop/Notifications";

const escaped = (text: string) =>
  text.replaceAll("&", "&amp;").replaceAll("<", "&lt;").replaceAll(">", "&gt;");

export interface Notifications {
  readonly facility: Shell["notifications"];
  connect(bus: Bus): Promise<void>;
}

export function createNotifications({ application }: { application: string }): Notifications {
  /** Shown ones with what a click on them does, until they are closed. */
  const clicks = new Map<unknown, (() => void) | undefined>();
  let server: Bus | undefined;
  let readsMarkup = false;

  return {
    async connect(bus) {
      const signal = (member: string) => ({ sender: NAME, path: PATH, interface: NAME, member });
      const [capabilities] = await bus.call(NAME, PATH, `${NAME}.GetCapabilities`);
      readsMarkup = (capabilities as string[]).includes("body-markup");
      // What is heard together with the answer that names the notification waits until that one is read.
      await bus.listen(signal("ActionInvoked"), ([id]) => void setImmediate(() => clicks.get(id)?.()));
      await bus.listen(signal("NotificationClosed"), ([id]) => void setImmediate(() => clicks.delete(id)));
      server = bus;
    },
    facility: {
      supported: () => server !== undefined,
      show({ title, body, onClick }) {
        const hints = { "desktop-entry": new dbus.Variant("s", "corvane-desktop") };
        const text = readsMarkup ? escaped(body) : body;
        server
          ?.call(NAME, PATH, `${NAME}.Notify`, "susssasa{sv}i", [
            application,
            0,
            "",
            title,
            text,
            ["default", "Open"],
            hints,
            -1,
          ])
          .then(
            ([id]) => void clicks.set(id, onClick),
            () => {},
          );
      },
    },
  };
}
