/*
 * Connects a client to the tool server in memory and calls one tool twice. The first failure is a
 * refusal, whose words reach the client; the second is a system error, which the client sees only
 * as a general sentence while the log gets the details.
 */
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { InMemoryTransport } from "@modelcontextprotocol/sdk/inMemory.js";
import { expect, test } from "vitest";
import { z } from "zod";
import { refuseCommand } from "./commands.ts";
import { createToolServer } from "./toolServer.ts";

test("a program reads why a tool refuses, and no path of this computer", async () => {
  const missing = new Error("ENOENT: no such file or directory, open '/home/ann/geese'");
  // Taken from the front, one per call, so their order must match the expectations below.
  const failures = [
    refuseCommand("NOT_FOUND", "There is no such goose."),
    Object.assign(missing, { code: "ENOENT", syscall: "open" }),
  ];
  const logged: string[] = [];
  const server = createToolServer(
    { find: { title: "Find", description: "Finds a goose.", input: z.object({}), isReadOnly: true } },
    (line) => void logged.push(line),
    () => Promise.reject(failures.shift()),
  );
  const [here, there] = InMemoryTransport.createLinkedPair();
  // The server listens first, because the client's `connect` waits for its answer to the
  // handshake.
  await server.connect(there);
  const client = new Client({ name: "editor", version: "1" });
  await client.connect(here);
  const call = async () => (await client.callTool({ name: "find", arguments: {} })).content;

  expect(await call()).toEqual([{ type: "text", text: "There is no such goose." }]);
  expect(await call()).toEqual([{ type: "text", text: "This did not work. Please try again." }]);
  expect(logged).toEqual([expect.stringContaining("/home/ann/geese")]);
});
