/*
 * Runs the bus, notification, keyring and power code against a private dbus-daemon, on which the
 * test itself plays the desktop's services. Both bus addresses point at that daemon, so openBus
 * reaches it for either kind, while a second connection owns the service names, answers method
 * calls and sends signals. What the application asks to show lands in one shared list, whose
 * length also supplies the notification ids that later signals refer to. A service is there only
 * once its name has been requested, which lets the first test see connect fail before it succeeds.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { rmSync } from "node:fs";
import { join } from "node:path";
import * as dbus from "dbus-next";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { temporaryFolder, until } from "../testing/testShell.ts";
import { type Bus, isKeyringOpen, openBus } from "./bus.ts";
import { createNotifications } from "./notifications.ts";
import { followPower } from "./power.ts";

let folder: string;
let daemon: ChildProcess;
let desktop: dbus.MessageBus;
const shown: { title: string | undefined; body: string | undefined }[] = [];

const NOTIFICATIONS = "org.freedesktop.Notifications";

/** The desktop's services, played by the test on a bus of its own. */
function answer(message: dbus.Message): boolean {
  const reply = (signature: string, value: unknown) =>
    desktop.send(dbus.Message.newMethodReturn(message, signature, [value]));
  // False tells the library that this handler has not dealt with the message.
  if (message.interface !== NOTIFICATIONS) return false;
  if (message.member === "GetCapabilities") reply("as", ["actions", "body-markup"]);
  else {
    // Notify's first three arguments are the application, the id to replace and the icon.
    const [, , , title, body] = message.body as string[];
    // push returns the new length, so the first notification gets id 1 and the second id 2.
    reply("u", shown.push({ title, body }));
  }
  return true;
}
const signal = (path: string, from: string, member: string, signature: string, ...body: unknown[]) =>
  desktop.send(dbus.Message.newSignal(path, from, member, signature, body));

beforeAll(async () => {
  folder = temporaryFolder();
  const address = `unix:path=${join(folder, "bus")}`;
  // With --nofork the daemon stays this child process, so kill in afterAll ends it.
  daemon = spawn("dbus-daemon", ["--session", "--nofork", "--print-address", `--address=${address}`], {
    stdio: ["ignore", "pipe", "ignore"],
    // Here it would find the open keyring of the tests.
    env: { ...process.env, XDG_DATA_HOME: folder },
  });
  // The printed address is the sign that the daemon listens; connecting earlier could find no
  // socket.
  await new Promise((resolve) => daemon.stdout?.once("data", resolve));
  // Both must be set before sessionBus below, which reads the address from the environment.
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", address);
  vi.stubEnv("DBUS_SYSTEM_BUS_ADDRESS", address);
  desktop = dbus.sessionBus();
  desktop.addMethodHandler(answer);
});
afterAll(() => {
  desktop.disconnect();
  daemon.kill();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

test("shows notifications and hears the click on its own ones", async () => {
  const { facility, connect } = createNotifications({ application: "Corvane Desktop" });
  const bus = (await openBus("session")) as Bus;
  // Nobody owns the name yet, so GetCapabilities fails and connect rejects before it keeps the
  // bus.
  await expect(connect(bus)).rejects.toThrow();
  expect(facility.supported()).toBe(false);

  await desktop.requestName(NOTIFICATIONS, 0);
  await connect(bus);
  expect(facility.supported()).toBe(true);
  const clicked: string[] = [];
  facility.show({ title: "Run finished", body: "a < b & c", onClick: () => clicked.push("first") });
  facility.show({ title: "Second", body: "", onClick: () => clicked.push("second") });
  await until(() => shown.length === 2);
  // The service announced body-markup, so the body arrives escaped.
  expect(shown[0]).toEqual({ title: "Run finished", body: "a &lt; b &amp; c" });
  const tell = (member: string, signature: string, ...body: unknown[]) =>
    signal("/org/freedesktop/Notifications", NOTIFICATIONS, member, signature, ...body);
  // Id 77 belongs to no notification and does nothing. Id 2 answers its first click, but not the
  // one after it was closed; id 1 is still open.
  tell("ActionInvoked", "us", 77, "default");
  tell("ActionInvoked", "us", 2, "default");
  tell("NotificationClosed", "uu", 2, 2);
  tell("ActionInvoked", "us", 2, "default");
  tell("ActionInvoked", "us", 1, "default");
  // Signals of one sender keep their order: once the click on 1 has been heard, those that must
  // stay silent have had their turn.
  await until(() => clicked.length === 2);
  expect(clicked).toEqual(["second", "first"]);
  // No keyring service runs on this bus, so the call fails, and that counts as locked.
  expect(await isKeyringOpen(bus)).toBe(false);
  bus.close();
});

test("tells of sleep and waking, and of nothing where there is no bus", async () => {
  await desktop.requestName("org.freedesktop.login1", 0);
  const heard: string[] = [];
  const bus = (await openBus("system")) as Bus;
  // Awaited so that the match rule is in place before the first signal goes out.
  await followPower(bus, (event) => heard.push(event));
  for (const begins of [true, false])
    signal("/org/freedesktop/login1", "org.freedesktop.login1.Manager", "PrepareForSleep", "b", begins);
  await until(() => heard.length === 2);
  expect(heard).toEqual(["suspend", "resume"]);
  bus.close();
  vi.stubEnv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nowhere");
  expect(await openBus("system")).toBeUndefined();
});
