/**
 * For tests: the whole application as its own process, with a door for the test. What comes in on the socket
 * named by the first argument goes to the debugger of the window's browser, also out of another network. A model
 * vendor answers beside it, under the certificate of the other arguments.
 */
import { existsSync, readFileSync, rmSync } from "node:fs";
import { connect, createServer } from "node:net";
import { homedir } from "node:os";
import { join } from "node:path";
import { startApplication, UNTHROTTLED } from "#desktop/application.ts";
import { profileFolder } from "#desktop/shell/profile.ts";
import { until } from "#desktop/shell/testing/testShell.ts";
import { settings } from "#node/settings.ts";
import { readCertificate } from "#node/vendors/testing/testCertificate.ts";
import { startTestVendors } from "#node/vendors/testing/testVendors.ts";
import { modelSays, openShop } from "./world.ts";

const [door = "", certFile = "", keyFile = "", flag] = process.argv.slice(2);

// The browser picks its debugger's port itself and notes it here: one that was free before may be taken by now.
const noted = join(profileFolder(join(homedir(), ".config/corvane-desktop"), "window"), "DevToolsActivePort");
rmSync(noted, { force: true });

const vendors = await startTestVendors(modelSays, readCertificate({ certFile, keyFile }));
await startApplication({
  flags: [...UNTHROTTLED, "--remote-debugging-port=0"],
  network: await openShop(),
  temporary: true,
  withService: flag === "--with-service",
});
const port = await until(
  () => (existsSync(noted) ? Number(readFileSync(noted, "utf8").split("\n")[0]) : undefined),
  60_000,
);
// Before its real page, the browser shows one of its own, which the test must not take for it.
const pages = async () =>
  (await fetch(`http://127.0.0.1:${port}/json/list`, { signal: AbortSignal.timeout(5_000) })).text();
await until(
  () =>
    pages()
      .then((list) => list.includes(`desktop.${settings.site}`))
      .catch(() => false),
  60_000,
);
createServer((test) => {
  const browser = connect(port, "127.0.0.1");
  test.pipe(browser).pipe(test);
  for (const [end, other] of [
    [test, browser],
    [browser, test],
  ] as const)
    end.on("error", () => other.destroy());
}).listen(door, () => process.send?.(vendors.origins.azure));
