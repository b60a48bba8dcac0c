/** Answers a browser from this process. A driver that answered for the pages would be measured with them. */
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";

export interface ServedFile {
  readonly status?: number;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: string | Buffer;
}

export async function servePages(read: (path: string) => ServedFile | Promise<ServedFile>) {
  const server = createServer(async ({ url = "" }, response) => {
    const { status = 200, headers, body } = await read(url);
    response.writeHead(status, headers).end(body);
  }).listen(0, "127.0.0.1");
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  return { origin: `http://127.0.0.1:${port}`, close: () => server.close() };
}
