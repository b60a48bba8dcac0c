/*
 * Runs the fetches of `wayOut.ts` against a real HTTP server on this computer, which answers by
 * path and notes each request that reaches it in `asked`. `allowed` may reach that server under
 * the computer's own name and port, while `fetchPublic` may reach nothing inside. The tests share
 * server and list, so the first one empties the list before it checks that refused requests never
 * arrived.
 */
import { Resolver } from "node:dns/promises";
import { once } from "node:events";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { hostname } from "node:os";
import { gzipSync } from "node:zlib";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { createNamedFetch, fetchPublic } from "./wayOut.ts";

/** The name leads to this computer, as any name can. */
const NAMED_INSIDE = hostname();
let server: Server;
let port = 0;
const asked: string[] = [];
beforeAll(async () => {
  server = createServer((request, response) => {
    asked.push(`${request.method} ${request.url}`);
    if (request.url === "/moved") return void response.writeHead(302, { location: "/inside" }).end("moved");
    if (request.url === "/none") return void response.writeHead(204).end();
    if (request.url === "/compressed")
      return void response
        .writeHead(200, { "content-encoding": "gzip" })
        .end(gzipSync(`Geese for ${request.headers["user-agent"]}`));
    if (request.url === "/flood") {
      // `write` returns false once the buffer is full, and "drain" starts the loop again, so this
      // reply ends only when the reader breaks it off, here after more than 64 MB.
      const flood = () => {
        while (response.write(Buffer.alloc(1_024 * 1_024)));
      };
      response.on("drain", flood);
      return flood();
    }
    if (request.url === "/endless") return void response.write("first");
    // `setHeader` returns the response, so the body is echoed, with its type in `x-kind`.
    request.pipe(response.setHeader("x-kind", request.headers["content-type"] ?? ""));
  });
  // Port 0 lets the system pick a free one, which `address()` knows only after "listening".
  await once(server.listen(0, "0.0.0.0"), "listening");
  ({ port } = server.address() as AddressInfo);
});
// `close` alone would wait for replies still open, such as that of `/endless`.
afterAll(() => void server.close().closeAllConnections());

const allowed = createNamedFetch({
  // A parsed URL has its host in lower case, which the computer's name may not be. `port` is read
  // at each call, as it is still 0 here.
  allowsInner: ({ host }) => host === `${NAMED_INSIDE}:${port}`.toLowerCase(),
});

test("an address inside is never asked, by number or by name, also while a connection to it is open", async () => {
  expect(
    await (await allowed(`http://${NAMED_INSIDE}:${port}/`, { method: "POST", body: "Hi" })).text(),
  ).toBe("Hi");
  asked.length = 0;
  const hosts = [
    "127.0.0.1",
    "[::1]",
    "[::ffff:7f00:1]",
    "2130706433",
    "localhost",
    "localhost.",
    NAMED_INSIDE,
    "no.such.invalid",
  ];
  for (const host of hosts)
    for (const send of [fetchPublic, ...(host === NAMED_INSIDE ? [] : [allowed])])
      await expect(send(`http://${host}:${port}/`), host).rejects.toMatchObject({
        code: "ADDRESS_FORBIDDEN",
      });
  expect(asked).toEqual([]);
});

test("a name of somebody's is asked of the name servers, and takes no turn of the system's lookup, which all share", async () => {
  // One private address among those found is enough for a refusal, whatever `resolve6` finds.
  const asked = vi.spyOn(Resolver.prototype, "resolve4").mockResolvedValue(["10.0.0.7"] as never);
  await expect(fetchPublic("https://slow.example/")).rejects.toMatchObject({ code: "ADDRESS_FORBIDDEN" });
  expect(asked).toHaveBeenCalledWith("slow.example");
  asked.mockRestore();
});

test("an answer comes as a fetch has it: redirects unfollowed, pieces as they arrive, until the signal ends it", async () => {
  const at = (path: string, init?: RequestInit) => allowed(`http://${NAMED_INSIDE}:${port}${path}`, init);
  const sent = await at("/", { method: "PUT", body: "Geese", headers: { "content-type": "text/x-geese" } });
  expect([sent.headers.get("x-kind"), await sent.text()]).toEqual(["text/x-geese", "Geese"]);
  // `Response` throws when a 204 is given a body, even an empty stream.
  expect((await at("/none")).status).toBe(204);
  expect(await (await at("/compressed")).text()).toMatch(/^Geese for .*Corvane/);
  expect(await at("/moved")).toMatchObject({ status: 302 });
  expect(asked).not.toContain("GET /inside");

  const stopping = new AbortController();
  const reader = (await at("/endless", { signal: stopping.signal })).body?.getReader();
  expect(String(Buffer.from((await reader?.read())?.value ?? []))).toBe("first");
  stopping.abort();
  await expect(reader?.read()).rejects.toThrow();
  await expect(at("/", { signal: stopping.signal })).rejects.toThrow();
  // Or else it would fill the memory.
  await expect((await at("/flood")).text()).rejects.toThrow();
});
