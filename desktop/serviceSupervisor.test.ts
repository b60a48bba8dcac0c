/*
 * Runs `superviseService` against small local servers and a forked script to see when it refuses,
 * accepts or gives up. In the first two tests something already answers on the port, so nothing is
 * forked and the program's path can be nonsense. The third leaves the port free, so that the fork
 * takes place and the child's own message decides what follows.
 */
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { findOwner, superviseService } from "./serviceSupervisor.ts";

test("another program on the service's port stops the start, with the way out", async () => {
  // Answers the health check without the service's name, which counts as another program and not
  // as a free port.
  const stranger = createServer((_, response) => response.end('{"ok":true}')).listen(0, "127.0.0.1");
  onTestFinished(() => stranger.close().closeAllConnections());
  await once(stranger, "listening");
  const origin = `http://127.0.0.1:${(stranger.address() as AddressInfo).port}`;
  await expect(superviseService({ program: "never started", origin, showFailure: () => {} })).rejects.toThrow(
    /CORVANE_CLOUD_PORT=/,
  );
});

test("the service of another user of this computer gets to see no account of this one", async () => {
  const theirs = createServer((_, response) => response.end('{"ok":true,"service":"corvane"}'));
  onTestFinished(() => theirs.close().closeAllConnections());
  await once(theirs.listen(0, "127.0.0.1"), "listening");
  const { port } = theirs.address() as AddressInfo;
  expect(await findOwner(port)).toBe(process.getuid?.());
  const options = { program: "never started", origin: `http://127.0.0.1:${port}`, showFailure: () => {} };
  // Lies between 61,184 and 65,534, so it passes although it is not the user who runs the test.
  const SYSTEMS_OWN = 61_200;
  for (const user of [process.getuid?.(), SYSTEMS_OWN])
    await superviseService({ ...options, ownerOf: async () => user });
  const FROM_A_DOMAIN = 1_148_401_108;
  for (const user of [1_234, FROM_A_DOMAIN])
    await expect(superviseService({ ...options, ownerOf: async () => user })).rejects.toThrow(/Another user/);
});

test("a service whose files keep it from starting tells why, once, and is not started again", async () => {
  // Only the supervisor's repeated check is faked. The waits below use `setTimeout`, which must
  // stay real because the child is a real process.
  vi.useFakeTimers({ toFake: ["setInterval"] });
  const folder = mkdtempSync(join(tmpdir(), "corvane-supervisor-"));
  onTestFinished(() => {
    vi.useRealTimers();
    rmSync(folder, { recursive: true });
  });
  const program = join(folder, "service.mjs");
  writeFileSync(
    program,
    `import { appendFileSync } from "node:fs";
    appendFileSync(${JSON.stringify(join(folder, "starts"))}, "x");
    process.send({ startFailure: "The file is damaged." }, () => process.exit(78));`,
  );
  // The system gives ports of this height to nobody who hasn't asked for one.
  const origin = "http://127.0.0.1:24999";
  const message = await new Promise((showFailure, reject) => {
    superviseService({ program, origin, showFailure }).catch(reject);
  });
  expect(message).toBe("The file is damaged.");
  // Gives the child time to close. After that only the reported failure keeps the next check from
  // starting it again.
  await new Promise((resolve) => setTimeout(resolve, 300));
  // Covers six checks of 10 seconds. Each start appends one "x", so a second one would leave "xx".
  vi.advanceTimersByTime(60_000);
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(readFileSync(join(folder, "starts"), "utf8")).toBe("x");
});
