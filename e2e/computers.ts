/** Whole computers for the walks: each has the application in its own window, home, credential store and network. */
import { execFile, execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import {
  closeSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { promisify } from "node:util";
import { type Browser, chromium, expect, type Page } from "@playwright/test";
import { startDisplay } from "#desktop/shell/testing/testShell.ts";
import { AZURE_VERSION } from "#node/vendors/testing/sampleModels.ts";
import { createTestCertificate } from "#node/vendors/testing/testCertificate.ts";
import { TEST_KEY, type TestVendors } from "#node/vendors/testing/testVendors.ts";
import { bundleApplication } from "./bundledApplication.ts";

const application = join(import.meta.dirname, "..");

/** The prefix of a command that is to run in each of two networks with one cable between them. */
export function connectTwoNetworks(): { networks: [string[], string[]]; remove(): void } {
  const names = [`crv${process.pid}a`, `crv${process.pid}b`] as const;
  const ip = (...command: string[]) => execFileSync("ip", command, { stdio: "pipe" });
  const remove = () => {
    for (const name of names) if (existsSync(`/run/netns/${name}`)) ip("netns", "del", name);
  };
  try {
    for (const name of names) ip("netns", "add", name);
    const [a, b] = names;
    ip("link", "add", "eth0", "netns", a, "type", "veth", "peer", "name", "eth0", "netns", b);
    names.forEach((name, at) => {
      ip("-n", name, "link", "set", "lo", "up");
      ip("-n", name, "addr", "add", `10.78.0.${at + 1}/24`, "brd", "+", "dev", "eth0");
      ip("-n", name, "link", "set", "eth0", "up");
      ip("-n", name, "route", "add", "default", "dev", "eth0");
    });
  } catch (failure) {
    remove();
    throw failure;
  }
  const inside = (name: string) => ["ip", "netns", "exec", name];
  return { networks: [inside(names[0]), inside(names[1])], remove };
}

/** A port of this computer that leads to another one until the line is cut. */
export function createLine(from: number, to: number) {
  const ends = new Set<Socket>();
  let sent = "";
  const server = createServer((near) => {
    near.on("data", (piece) => {
      sent += piece;
    });
    const far = connect(to, "127.0.0.1");
    for (const [end, other] of [
      [near, far],
      [far, near],
    ] as const) {
      ends.add(end);
      end.pipe(other);
      end.on("error", () => other.destroy());
      end.on("close", () => ends.delete(end));
    }
  });
  const mend = () => void server.listen(from, "127.0.0.1");
  mend();
  return {
    port: from,
    /** What has gone down the line since the last call. */
    takeSent() {
      const taken = sent;
      sent = "";
      return taken;
    },
    mend,
    cut() {
      server.close();
      for (const end of ends) end.destroy();
    },
  };
}

/** The command lines of what runs on a computer, by the home that all its programs were given. */
export function processesOf(home: string): Map<number, string> {
  const found = new Map<number, string>();
  for (const name of readdirSync("/proc").filter((entry) => /^\d+$/.test(entry))) {
    try {
      if (readFileSync(`/proc/${name}/environ`, "utf8").includes(`${home}/`))
        found.set(Number(name), readFileSync(`/proc/${name}/cmdline`, "utf8").replaceAll("\0", " "));
    } catch {
      // It has ended meanwhile, or belongs to somebody else.
    }
  }
  return found;
}

/** The window's browser, for as long as the test looks at it. */
async function enter(door: string): Promise<{ browser: Browser; close(): void }> {
  const relay = createServer((test) => {
    const inside = connect(door);
    test.pipe(inside).pipe(test);
    test.on("error", () => inside.destroy());
    inside.on("error", () => test.destroy());
  }).listen(0, "127.0.0.1");
  await once(relay, "listening");
  const { port } = relay.address() as AddressInfo;
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  return { browser, close: () => relay.close() };
}

const xdotool = (...command: string[]) => promisify(execFile)("xdotool", command);

/**
 * Waits for a dialog of the system by its title, and gives it the keyboard. It looks again and again: xdotool's own
 * waiting never ends when another window takes the keyboard meanwhile, and fails when one closes.
 */
export async function waitForDialog(title: string): Promise<void> {
  await expect(async () => {
    const found = await xdotool("search", "--onlyvisible", "--name", title);
    const dialog = found.stdout.trim().split("\n")[0] ?? "";
    await xdotool("windowactivate", dialog);
    await sleep(100);
    expect((await xdotool("getactivewindow")).stdout.trim()).toBe(dialog);
  }).toPass({ timeout: 120_000, intervals: [100] });
}

/** Answers a dialog of the system, as the user would. */
export async function typeIntoDialog(title: string, text: string, lastKey = "Return"): Promise<void> {
  await waitForDialog(title);
  await xdotool("type", "--delay", "30", text);
  await xdotool("key", lastKey);
}

/** Sends a dialog of the system away, as often as it comes, until the call that waits for it has its answer. */
export async function refuseDialogUntil<T>(title: string, call: Promise<T>): Promise<T> {
  let isAnswered = false;
  const end = () => {
    isAnswered = true;
  };
  call.then(end, end);
  while (!isAnswered) {
    // The search fails while there is no such dialog.
    const isOpen = await xdotool("search", "--onlyvisible", "--name", title, "windowactivate").then(
      () => true,
      () => false,
    );
    if (isOpen) await xdotool("key", "Escape");
    await sleep(200);
  }
  return call;
}

/** For a computer whose vendors are played by the test's, under their own addresses. */
export function vendorsAt({ hosts }: Pick<TestVendors, "hosts">): NodeJS.ProcessEnv {
  const script = `const own = globalThis.fetch;
    const hosts = ${JSON.stringify(hosts)};
    globalThis.fetch = (input, init) => {
      const { host, pathname, search } = new URL(input.url ?? input);
      return own(hosts[host] ? hosts[host] + pathname + search : input, init);
    };`;
  return { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(script)}` };
}

export interface Computer {
  readonly page: Page;
  readonly home: string;
  /** Gives it a model vendor that answers every question with "To the marshes.". */
  connectVendor(): Promise<void>;
  /** From then on the system asks for the password "test" before it hands out a secret. */
  lockKeyring(): Promise<void>;
  /** Ends the application as its user would. */
  end(): Promise<void>;
  /** Ends it without a warning. The computer can be started again under its name, with all that it holds. */
  crash(): Promise<void>;
}

export interface ComputerOptions {
  name: string;
  network?: readonly string[];
  env?: NodeJS.ProcessEnv;
  /** The application starts the account service itself, with its data in the computer's home. */
  withService?: boolean;
}

export async function createRoom() {
  const folder = mkdtempSync(join(tmpdir(), "corvane-e2e-"));
  const certificate = createTestCertificate(folder);
  const display = await startDisplay();
  const running: Computer[] = [];

  /** Runs Node.js with these arguments on a computer. It ends with its channel. */
  function runNodeOn({ name, network = [], env = {} }: ComputerOptions, nodeArgs: readonly string[]) {
    const home = join(folder, name);
    const keyring = join(home, "keyring");
    mkdirSync(keyring, { recursive: true });
    const [command = "", ...args] = [
      ...network,
      ...["unshare", "--uts", "sh", "-c", 'hostname "$0"; exec "$@"', name],
      ...["dbus-run-session", "--", "tools/withKeyring.sh"],
      ...[process.execPath, ...nodeArgs],
    ];
    const { XDG_CONFIG_HOME: _, ...outer } = process.env;
    const log = openSync(join(home, "log"), "a");
    const child = spawn(command, args, {
      cwd: application,
      stdio: ["ignore", log, log, "ipc"],
      env: {
        ...outer,
        HOME: home,
        KEYRING_FOLDER: keyring,
        NODE_EXTRA_CA_CERTS: certificate.certFile,
        DRIFTWELL_IPC_ENDPOINT: join(home, "daemon.sock"),
        DRIFTWELL_IPC_TOKEN_FILE: join(home, "daemon-token"),
        ...env,
      },
    });
    closeSync(log);
    return { child, ended: once(child, "exit") };
  }

  async function start(options: ComputerOptions): Promise<Computer> {
    const { name, withService } = options;
    const home = join(folder, name);
    const door = join(home, "door");
    // After a crash it still stands there.
    rmSync(door, { force: true });
    const program = await bundleApplication();
    const { child, ended } = runNodeOn(options, [
      ...[program, door, certificate.certFile, certificate.keyFile],
      ...(withService ? ["--with-service"] : []),
    ]);
    const [vendor] = await Promise.race([
      once(child, "message"),
      ended,
      // A start that failed may show its reason in a dialog and wait.
      sleep(300_000, [], { ref: false }),
    ]);
    if (typeof vendor !== "string")
      throw new Error(`${name} did not start: ${readFileSync(join(home, "log"), "utf8")}`);
    const { browser, close } = await enter(door);
    const page = browser.contexts()[0]?.pages()[0];
    if (!page) throw new Error(`${name} has no window.`);
    page.setDefaultTimeout(120_000);
    const computer = {
      page,
      home,
      async connectVendor() {
        const fields = {
          credential: TEST_KEY,
          endpoint: vendor,
          deployment: "gpt",
          apiVersion: AZURE_VERSION,
        };
        await page.evaluate(
          `corvaneDesktop.connections.set(${JSON.stringify({ vendor: "azure", ...fields })})`,
        );
      },
      async lockKeyring() {
        const [pid] = [...processesOf(home)].find(([, command]) => command.startsWith("gnome-keyring")) ?? [];
        const bus = /DBUS_SESSION_BUS_ADDRESS=([^\0]+)/.exec(
          readFileSync(`/proc/${pid}/environ`, "utf8"),
        )?.[1];
        await promisify(execFile)("gdbus", [
          ...["call", "--address", String(bus), "--dest", "org.freedesktop.secrets"],
          ...["--object-path", "/org/freedesktop/secrets", "--method", "org.freedesktop.Secret.Service.Lock"],
          "[objectpath '/org/freedesktop/secrets/collection/login']",
        ]);
      },
      async end() {
        running.splice(running.indexOf(computer), 1);
        await browser.close();
        close();
        child.disconnect();
        await ended;
      },
      async crash() {
        running.splice(running.indexOf(computer), 1);
        for (const [pid, command] of processesOf(home))
          if (command.includes(`${program} ${door}`) && !command.includes("sh "))
            process.kill(pid, "SIGKILL");
        await ended;
        close();
      },
    };
    running.push(computer);
    return computer;
  }

  /** Puts a program in the place of one that would ask the user or show another window. */
  function programInstead(name: string, script: string, path = process.env.PATH): NodeJS.ProcessEnv {
    const programs = mkdtempSync(join(folder, "bin-"));
    writeFileSync(join(programs, name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
    return { PATH: `${programs}:${path}` };
  }

  return {
    folder,
    start,
    programInstead,

    /** What each window shows and each application has said, for the report of a walk that has failed. */
    async describe(): Promise<string> {
      const all = running.map(async ({ page, home }) =>
        [home, await page.innerText("body"), readFileSync(join(home, "log"), "utf8").slice(-2_000)].join(
          "\n",
        ),
      );
      return (await Promise.allSettled(all))
        .map((one) => ("value" in one ? one.value : one.reason))
        .join("\n\n");
    },

    /** The built application as `npm start` runs it: with its own service, and no door for a test. */
    startBuilt(options: ComputerOptions) {
      const { child, ended } = runNodeOn(options, ["dist/core/launch.js"]);
      return {
        async end() {
          if (child.connected) child.disconnect();
          await ended;
        },
      };
    },

    /** A new computer whose user has asked to sign in, with the address that it opened in the browser. */
    async startSignIn(options: ComputerOptions, cloudPort: number) {
      const opened = join(folder, `${options.name}-opened`);
      writeFileSync(opened, "");
      const toBrowser = programInstead("xdg-open", `echo "$1" > '${opened}'`, options.env?.PATH);
      const env = { ...options.env, ...toBrowser, CORVANE_CLOUD_PORT: String(cloudPort) };
      const computer = await start({ ...options, env });
      await computer.page.getByRole("button", { name: "Sign in or create an account" }).click();
      await expect(computer.page.getByText("Finish signing in in your browser")).toBeVisible();
      await expect.poll(() => readFileSync(opened, "utf8")).toContain("\n");
      const readLastOpened = () => readFileSync(opened, "utf8").trim();
      return { ...computer, address: readLastOpened(), readLastOpened };
    },

    async end() {
      for (const computer of [...running]) await computer.end();
      await display.end();
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
