/** The Telegram bot in the service as it is built, whose packages are bundled and not those that other tests load. */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { startCloudService } from "../cloudService.ts";
import { vendorsAt } from "../computers.ts";
import { expect, test } from "./fixtures.ts";

test("the built service's bot reaches Telegram", async () => {
  const calls: string[] = [];
  const telegram = createServer((request, response) => {
    calls.push(String(request.url));
    const result = { id: 7, is_bot: true, first_name: "Notes", username: "my_notes_bot" };
    response.end(JSON.stringify({ ok: true, result }));
  }).listen(0, "127.0.0.1");
  await once(telegram, "listening");
  const hosts = { "api.telegram.org": `http://127.0.0.1:${(telegram.address() as AddressInfo).port}` };
  const service = await startCloudService({ CORVANE_TELEGRAM_TOKEN: "7:token", ...vendorsAt({ hosts }) });
  try {
    await expect.poll(() => calls).toContain("/bot7:token/getUpdates");
  } finally {
    await service.end();
    telegram.close();
  }
});
