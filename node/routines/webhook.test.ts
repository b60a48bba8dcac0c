/*
 * Runs `postToWebhook` against a real HTTPS server on this machine. A throwaway certificate and a
 * resolver that answers with the loopback address let a public host name lead there, so the
 * address check and TLS both take part. The refused addresses need no server.
 */
import { execFileSync } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { createNamedFetch } from "../wayOut.ts";
import { postToWebhook } from "./webhook.ts";

const RESULT = { routine: "@me/brief", run_id: "1", status: "success", text: "Geese fly south." };

test("a result is posted to a public https address, and any other answer than a success is a failure", async () => {
  const pem = execFileSync(
    "openssl",
    "req -x509 -newkey rsa:2048 -nodes -subj /CN=hooks.example.org -addext subjectAltName=DNS:hooks.example.org -keyout -".split(
      " ",
    ),
    { encoding: "utf8", stdio: "pipe" },
  );
  // The lookahead cuts without consuming, so the certificate keeps its BEGIN line. The key must
  // come first in the output.
  const [key = "", cert = ""] = pem.split(/(?=-----BEGIN CERT)/);
  const received: string[] = [];
  const server = createServer({ key, cert }, async (request, response) => {
    let body = "";
    for await (const piece of request) body += piece;
    received.push(body);
    response.writeHead(request.url === "/moved" ? 302 : 204, { location: "/elsewhere" }).end();
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  // `requireWebhookUrl` sees only the name in the URL, which must also match the certificate's
  // subjectAltName.
  const way = createNamedFetch({
    ca: cert,
    resolveHost: (_host, _options, answer) => answer(null, [{ address: "127.0.0.1", family: 4 }]),
  });
  await postToWebhook(`https://hooks.example.org:${port}/in`, RESULT, way);
  expect(received.map((body) => JSON.parse(body))).toEqual([RESULT]);
  // The redirect must not be followed: 302 is not `ok`, so its status ends up in the error.
  await expect(postToWebhook(`https://hooks.example.org:${port}/moved`, RESULT, way)).rejects.toThrow("302");
});

test.each(["http://hooks.example.org", "https://127.0.0.1/in", "https://[::1]/", "https://localhost", ""])(
  "%j gets no result",
  (address) => expect(postToWebhook(address, RESULT)).rejects.toThrow("public web"),
);
