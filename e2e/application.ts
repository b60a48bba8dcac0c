/**
 * For tests: the whole application as its own process, with a door for the test. What comes in on the socket
 * named by the first argument goes to the debugger of the window's browser, also out of another network. A model
 * vendor answers beside it, under the certificate of the other arguments.
 */
import { once } from "node:events";
import { type AddressInfo, connect, createServer } from "node:net";
import { startApplication, UNTHROTTLED } from "#desktop/application.ts";
import { until } from "#desktop/shell/testing/testShell.ts";
import { settings } from "#node/settings.ts";
import { readCertificate } from "#node/vendors/testing/testCertificate.ts";
import { startTestVendors } from "#node/vendors/testing/testVendors.ts";
import { modelSays, openShop } from "./world.ts";

const [door = "", certFile = "", keyFile = "", flag] = process.argv.slice(2);

const probe = createServer().listen(0, "127.0.0.1");
await once(probe, "listening");
const { port } = probe.address() as AddressInfo;
probe.close();

const vendors = await startTestVendors(modelSays, readCertificate({ certFile, keyFile }));
await startApplication({
  flags: [...UNTHROTTLED, `--remote-debugging-port=${port}`],
  network: await openShop(),
  temporary: true,
  withService: flag === "--with-service",
});
// Before its real page, the browser shows one of its own, which the test must not take for it.
const pages = async () => (await fetch(`http://127.0.0.1:${port}/json/list`)).text();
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
