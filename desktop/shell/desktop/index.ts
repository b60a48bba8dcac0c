/** What the desktop around the window offers, on Linux: one instance, links, dialogs, notifications, power. */
import { spawn } from "node:child_process";
import { copyFileSync, rmSync } from "node:fs";
import { homedir, networkInterfaces } from "node:os";
import { basename, join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import type { Shell } from "#core/shell/types.ts";
import type { Display } from "../x11.ts";
import { type Bus, isKeyringOpen, openBus } from "./bus.ts";
import { createDialogs } from "./dialogs.ts";
import { acquireInstance } from "./instance.ts";
import { createNotifications } from "./notifications.ts";
import { followPower } from "./power.ts";
import { registerScheme } from "./scheme.ts";
import { createShortcuts } from "./shortcuts.ts";

type Facilities =
  | "acquireInstanceLock"
  | "registerScheme"
  | "openExternal"
  | "online"
  | "showOpen"
  | "showSave"
  | "showWarning"
  | "showError"
  | "notifications"
  | "shortcuts";

export interface Desktop {
  readonly facilities: Pick<Shell, Facilities>;
  /** Listens for what the desktop reports; without a bus there is nothing to hear. */
  connect(): void;
  isKeyringOpen(): Promise<boolean>;
  close(): void;
}

export interface DesktopOptions {
  paths: Shell["paths"];
  display: () => Promise<Display | undefined>;
  /** Number of the window that dialogs belong to. */
  parent: () => number | undefined;
  emit: (event: "second-instance" | "suspend" | "resume", detail?: unknown) => void;
}

/** An opener that has started the browser itself goes on running with it. */
const OPENER_PATIENCE = 3_000;

/** Even a browser that was closed has read its page by then. */
const PAGE_KEPT_MS = 120_000;

/** Ubuntu's own browser may not look into hidden folders of a home: a page that lies there is copied for a while. */
function findReadable({ href, protocol }: URL): string {
  if (protocol !== "file:") return href;
  const copy = join(homedir(), `corvane-${basename(fileURLToPath(href))}`);
  try {
    copyFileSync(fileURLToPath(href), copy);
  } catch {
    return href;
  }
  const remove = () => {
    process.off("exit", remove);
    rmSync(copy, { force: true });
  };
  process.on("exit", remove);
  setTimeout(remove, PAGE_KEPT_MS).unref();
  return pathToFileURL(copy).href;
}

function openExternal(url: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const opener = spawn("xdg-open", [findReadable(new URL(url))], { stdio: "ignore", detached: true });
    const timer = setTimeout(resolve, OPENER_PATIENCE);
    const end = (failure?: Error) => {
      clearTimeout(timer);
      if (failure) reject(failure);
      else resolve();
    };
    opener.on("error", end);
    opener.on("exit", (code) => end(code === 0 ? undefined : new Error("The system browser did not open.")));
    opener.unref();
  });
}

export function createDesktop({ paths, display, parent, emit }: DesktopOptions): Desktop {
  const dialogs = createDialogs({ parent });
  const notifications = createNotifications({ application: "Corvane Desktop" });
  const buses: Bus[] = [];
  let session: Promise<Bus | undefined> | undefined;
  let release: (() => void) | undefined;
  let closed = false;

  const open = async (kind: "session" | "system") => {
    const bus = await openBus(kind);
    if (bus && closed) bus.close();
    else if (bus) buses.push(bus);
    return bus;
  };
  const sessionBus = () => {
    session ??= open("session");
    return session;
  };

  return {
    facilities: {
      async acquireInstanceLock(argv) {
        release = await acquireInstance(paths.userData, argv, (other) => emit("second-instance", other));
        return release !== undefined;
      },
      registerScheme,
      openExternal,
      online: () =>
        Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal)),
      showOpen: dialogs.showOpen,
      showSave: dialogs.showSave,
      showWarning: dialogs.showWarning,
      showError: dialogs.showError,
      notifications: notifications.facility,
      shortcuts: createShortcuts(display),
    },
    connect() {
      // A desktop without these services is a smaller one, not a broken one.
      void sessionBus()
        .then((bus) => bus && notifications.connect(bus))
        .catch(() => {});
      void open("system")
        .then((bus) => bus && followPower(bus, emit))
        .catch(() => {});
    },
    isKeyringOpen: async () => isKeyringOpen(await sessionBus()),
    close() {
      closed = true;
      dialogs.close();
      release?.();
      for (const bus of buses) bus.close();
    },
  };
}
