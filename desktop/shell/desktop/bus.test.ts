import { type ChildProcess, spawn } from "node:child_process";
import { rmSync } from "node:fs";
import { join } from "node:path";
import dbus from "dbus-next";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { temporaryFolder, until } from "../testing/testShell.ts";
import { type Bus, isKeyringOpen, openBus } from "./bus.ts";
import { createNotifications } from "./notifications.ts";
import { followPower } from "./power.ts";

let folder: string;
let daemon: ChildProcess;
let desktop: dbus.MessageBus;
const shown: { title: string; body: string }[] = [];

/** The desktop's services, played by the test on a bus of its own. */
const { Interface } = dbus.interface;
class Notifications extends Interface {
  GetCapabilities() {
    return ["actions", "body-markup"];
  }
  Notify(_name: string, _replaces: number, _icon: string, title: string, body: string) {
    return shown.push({ title, body });
  }
  ActionInvoked(id: number, action: string) {
    return [id, action];
  }
  NotificationClosed(id: number, reason: number) {
    return [id, reason];
  }
}
Notifications.configureMembers({
  methods: {
    GetCapabilities: { outSignature: "as" },
    Notify: { inSignature: "susssasa{sv}i", outSignature: "u" },
  },
  signals: { ActionInvoked: { signature: "us" }, NotificationClosed: { signature: "uu" } },
});
class Login extends Interface {
  PrepareForSleep(begins: boolean) {
    return begins;
  }
}
Login.configureMembers({ signals: { PrepareForSleep: { signature: "b" } } });

beforeAll(async () => {
  folder = temporaryFolder();
  const address = `unix:path=${join(folder, "bus")}`;
  daemon = spawn("dbus-daemon", ["--session", "--nofork", "--print-address", `--address=${address}`], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  await new Promise((resolve) => daemon.stdout?.once("data", resolve));
  vi.stubEnv("DBUS_SESSION_BUS_ADDRESS", address);
  vi.stubEnv("DBUS_SYSTEM_BUS_ADDRESS", address);
  desktop = dbus.sessionBus();
});
afterAll(() => {
  desktop.disconnect();
  daemon.kill();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

test("shows notifications and hears the click on its own ones", async () => {
  const server = new Notifications("org.freedesktop.Notifications");
  const { facility, connect } = createNotifications({ application: "Corvane Desktop" });
  const bus = (await openBus("session")) as Bus;
  await expect(connect(bus)).rejects.toThrow();
  expect(facility.supported()).toBe(false);

  desktop.export("/org/freedesktop/Notifications", server);
  await desktop.requestName("org.freedesktop.Notifications", 0);
  await connect(bus);
  expect(facility.supported()).toBe(true);
  const clicked: string[] = [];
  facility.show({ title: "Run finished", body: "a < b & c", onClick: () => clicked.push("first") });
  facility.show({ title: "Second", body: "", onClick: () => clicked.push("second") });
  await until(() => shown.length === 2);
  expect(shown[0]).toEqual({ title: "Run finished", body: "a &lt; b &amp; c" });
  server.ActionInvoked(77, "default");
  server.ActionInvoked(2, "default");
  server.NotificationClosed(2, 2);
  server.ActionInvoked(2, "default");
  server.ActionInvoked(1, "default");
  await until(() => clicked.length === 2);
  expect(clicked).toEqual(["second", "first"]);
  expect(await isKeyringOpen(bus)).toBe(false);
  bus.close();
});

test("tells of sleep and waking, and of nothing where there is no bus", async () => {
  const login = new Login("org.freedesktop.login1.Manager");
  desktop.export("/org/freedesktop/login1", login);
  await desktop.requestName("org.freedesktop.login1", 0);
  const heard: string[] = [];
  const bus = (await openBus("system")) as Bus;
  await followPower(bus, (event) => heard.push(event));
  login.PrepareForSleep(true);
  login.PrepareForSleep(false);
  await until(() => heard.length === 2);
  expect(heard).toEqual(["suspend", "resume"]);
  bus.close();
  vi.stubEnv("DBUS_SYSTEM_BUS_ADDRESS", "unix:path=/nowhere");
  expect(await openBus("system")).toBeUndefined();
});
