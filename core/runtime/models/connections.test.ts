/*
 * Checks two providers: the vendor connections and the integrations of developer tools. The daemon
 * is played by a test client whose `sent` list shows what left, and most integration cases replace
 * the command-line tool with a `run` function. The last table writes small shell scripts and has
 * the provider start them, which covers exit codes, output size and unreadable output. Throughout,
 * loose input has to come out bounded or be refused with a code.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { KEY_VENDOR_IDS } from "#common/vendors.ts";
import { createDeveloperIntegrationsProvider } from "../developerIntegrations.ts";
import { createTestClient } from "../testing/testClient.ts";
import { createVendorConnectionsProvider } from "./vendorConnections.ts";

test("connections list each vendor that needs a key, whatever the daemon lists", async () => {
  // Holds an entry that is no object, the same vendor twice, and "acme", which is not among the
  // vendors that need a key. The later "openai" entry supplies the label.
  const vendors = [
    null,
    { vendor: "openai", label: "old" },
    { vendor: "openai", label: "l".repeat(300), updatedAt: 7, credential: "secret" },
    { vendor: "acme", label: "x" },
  ];
  const { client } = createTestClient({ LIST_VENDOR_CONNECTIONS: { vendors } });
  const { connections } = await createVendorConnectionsProvider(client).list();
  expect(connections.map(({ vendor }) => vendor).toSorted()).toEqual(KEY_VENDOR_IDS.toSorted());
  // `toEqual` allows no further keys, so this also proves that the credential in the daemon's
  // entry does not come out, nor an `updatedAt` that is a number.
  expect(connections.filter(({ configured }) => configured)).toEqual([
    { vendor: "openai", configured: true, label: "l".repeat(200) },
  ]);
});

const azure = { vendor: "azure", credential: "k", endpoint: "https://a", deployment: "d" } as const;
// "é" takes two bytes in UTF-8, so 2,049 of them make 4,098 bytes. The next test has 4,096
// one-byte letters accepted, which shows that the limit counts bytes and not characters.
test.each([
  [{ vendor: "acme", credential: "k" }, "CONNECTION_VENDOR_INVALID"],
  [{ vendor: "openai", credential: "" }, "CONNECTION_CREDENTIAL_INVALID"],
  [{ vendor: "openai", credential: "é".repeat(2_049) }, "CONNECTION_CREDENTIAL_INVALID"],
  [{ ...azure, deployment: "" }, "AZURE_CONFIGURATION_REQUIRED"],
])("refuses %j before anything is sent", async (input, code) => {
  const { client, sent } = createTestClient();
  await expect(createVendorConnectionsProvider(client).set(input as never)).rejects.toMatchObject({ code });
  expect(sent).toEqual([]);
});

test("a credential goes out once, with Azure's settings for Azure alone", async () => {
  // "yes" is not `true`, so `validated` has to come out as `false`.
  const { client, sent } = createTestClient({ SET_VENDOR_CONNECTION: { stored: true, validated: "yes" } });
  const { set } = createVendorConnectionsProvider(client);
  const credential = "k".repeat(4_096);
  expect(await set({ vendor: "openai", credential, endpoint: "https://a", label: "" })).toEqual({
    stored: true,
    validated: false,
    vendor: "openai",
  });
  await set({ ...azure, apiVersion: "v".repeat(80) });
  await set({ ...azure, apiVersion: "" });
  // The endpoint given for "openai" and the empty label are left out of the first call. For Azure
  // an `apiVersion` of 80 characters is cut to 64, and an empty one is not sent.
  expect(sent).toEqual([
    ["SET_VENDOR_CONNECTION", { vendor: "openai", credential }, 15_000],
    ["SET_VENDOR_CONNECTION", { ...azure, apiVersion: "v".repeat(64) }, 15_000],
    ["SET_VENDOR_CONNECTION", azure, 15_000],
  ]);
});

const listed = (...integrations: unknown[]) => JSON.stringify({ integrations });
/**
 * "toString" exists on every plain object, so a careless lookup by id would take it for a known
 * tool. `detected: 1` is not `true` and counts as not detected. The bare text "vscode" is no
 * entry; the object after it is.
 */
const tools = [
  { id: "cursor-mcp", method: "", hint: "", detected: 1, configured: true },
  { id: "toString" },
  "vscode",
  { id: "vscode", method: "m".repeat(90), hint: "~/x", detected: true },
];

test("integrations: the known tools with what is captured from them", async () => {
  const { client } = createTestClient({
    LIST_CAPTURES: { tools: [null, { toolId: "vscode", lastEventAt: 5, eventsPerMin: -3 }] },
  });
  const run = async () => listed(...tools);
  const [cursor, vscode] = (await createDeveloperIntegrationsProvider({ cliPath: "dw", run, client }).list())
    .integrations;
  // An empty method and hint are filled in: the method with "MCP server", the hint with the tool's
  // id.
  expect(cursor).toEqual({
    id: "cursor-mcp",
    method: "MCP server",
    hint: "cursor-mcp",
    detected: false,
    configured: true,
  });
  expect(vscode).toEqual({
    id: "vscode",
    method: "m".repeat(80),
    hint: "~/x",
    detected: true,
    configured: false,
    captureEnabled: true,
    eventsPerMin: 0,
  });
  // If the daemon cannot say what is captured, the list still arrives, only without the capture
  // fields.
  const failing = createTestClient({ LIST_CAPTURES: new Error("down") }).client;
  const { integrations } = await createDeveloperIntegrationsProvider({
    cliPath: "dw",
    run,
    client: failing,
  }).list();
  expect(integrations[1]).not.toHaveProperty("captureEnabled");
});

test("installing runs the tool's own command and believes only the list after it", async () => {
  const runs: string[] = [];
  let configured = true;
  const provider = createDeveloperIntegrationsProvider({
    cliPath: "dw",
    // The install command returns nothing, so success can be read only from the list that follows.
    // `configured` is looked up at each call, and changing it below makes the same installation
    // fail.
    run: async (_, args) => {
      runs.push(args.join(" "));
      return args.includes("--list") ? listed({ id: "cursor-mcp", configured }) : "";
    },
  });
  expect(await provider.install({ target: "cursor-mcp" })).toMatchObject({ restartRequired: true });
  // The order matters: the list has to be read after the installation. The target "cursor-mcp"
  // appears as "cursor" in the tool's own command.
  expect(runs).toEqual(["mcp install cursor --local", "--json install-hook --list"]);
  configured = false;
  await expect(provider.install({ target: "cursor-mcp" })).rejects.toMatchObject({
    code: "INTEGRATION_NOT_CONFIGURED",
  });
  await expect(provider.install({ target: "emacs" as never })).rejects.toMatchObject({
    code: "INTEGRATION_TARGET_INVALID",
  });
});

// Each row gives a script, the expected code and the expected message. What the tool writes to its
// error output becomes the message, line break included, and a general text stands in when it
// writes none. `[]` is valid JSON but no object with integrations.
test.each([
  ["echo broken >&2; exit 3", "INTEGRATIONS_CLI_FAILED", "broken\n"],
  ["exit 3", "INTEGRATIONS_CLI_FAILED", "Integration setup failed."],
  ["yes | head -c 1100000", "INTEGRATIONS_RESPONSE_TOO_LARGE", "Integration setup returned too much output."],
  ["echo []", "INTEGRATIONS_INVALID_RESPONSE", "The dw command returned an invalid integration status."],
])("a tool that does `%s` fails with %s", async (script, code, message) => {
  const folder = mkdtempSync(join(tmpdir(), "dw-tool-"));
  const cliPath = join(folder, "dw");
  // The file is started directly as a program, so it needs both the `#!` line and the right to
  // execute.
  writeFileSync(cliPath, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  const provider = createDeveloperIntegrationsProvider({ cliPath });
  await expect(provider.list()).rejects.toMatchObject({ code, message });
  rmSync(folder, { recursive: true });
});
