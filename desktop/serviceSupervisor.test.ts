import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { superviseService } from "./serviceSupervisor.ts";

test("another program on the service's port stops the start, with the way out", async () => {
  const stranger = createServer((_, response) => response.end('{"ok":true}')).listen(0, "127.0.0.1");
  onTestFinished(() => stranger.close().closeAllConnections());
  await once(stranger, "listening");
  const origin = `http://127.0.0.1:${(stranger.address() as AddressInfo).port}`;
  await expect(superviseService({ program: "never started", origin })).rejects.toThrow(/CORVANE_CLOUD_PORT=/);
});
