import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { listEvents, subscribeMethodName } from "./contract/events.ts";
import { type Channel, getMethod, listMethods } from "./contract.ts";
import { FORBIDDEN_FIELD_NAMES, sourceGrep } from "./guard.ts";
import { validate, walkFields } from "./schema.ts";

test("the table holds every method once, in its order", () => {
  const methods = listMethods();
  expect(methods.length).toBeGreaterThan(160);
  expect(new Set(methods.map(({ channel }) => channel)).size).toBe(methods.length);
  expect([methods[0]?.channel, methods.at(-1)?.channel]).toEqual(["chat.send", "tesk.inspectEnvelope"]);
});

test("only the table's own names are found", () => {
  expect(getMethod("chat", "send")).toBeDefined();
  for (const name of ["toString", "constructor", "__proto__", "nope"]) {
    expect(getMethod("chat", name)).toBeUndefined();
    expect(getMethod(name, "send")).toBeUndefined();
  }
});

test("no shape declares a field that may not cross", () => {
  const sources = [
    join(import.meta.dirname, "handlers.ts"),
    ...readdirSync(join(import.meta.dirname, "contract")).map((file) =>
      join(import.meta.dirname, "contract", file),
    ),
  ];
  for (const source of sources) expect(sourceGrep(readFileSync(source, "utf8"))).toEqual([]);
  const names = new Set<string>();
  const note = (name: string) => void names.add(name);
  for (const { params, result } of listMethods()) {
    walkFields(params, note);
    walkFields(result, note);
  }
  for (const { payload } of listEvents()) walkFields(payload, note);
  expect(FORBIDDEN_FIELD_NAMES.filter((name) => names.has(name))).toEqual([]);
  expect(names).toContain("candidateRecoveryPhrase");
});

test("events have their order and their subscribers' names", () => {
  const channels = listEvents().map(({ channel }) => channel);
  expect([channels.length, channels[0], channels.at(-1)]).toEqual([
    19,
    "sync.statusChanged",
    "agents.deviceEvent",
  ]);
  expect(subscribeMethodName("collaboration.whiteboardPresenceUpdated")).toBe("onWhiteboardPresenceUpdated");
  expect(subscribeMethodName("browser.changed")).toBe("onChanged");
});

const turn = {
  sessionId: "s",
  prompt: "p",
  messages: [],
  mode: "drift",
  contextEnabled: true,
  saveHistory: false,
};
const artifact = {
  slug: "a",
  version: "1",
  kind: "prompt",
  name: "a",
  description: "",
  tags: [],
  content: "c",
  status: "draft",
};
const id = "12345678";
const many = <T>(count: number, item: T) => Array.from({ length: count }, () => item);
const message = { role: "user", content: "c" };
const position = { entryId: id, x: 0, y: 0 };

/** Payloads at the edge of what a method takes: accepted ones first, refused ones after them. */
test.each<[Channel, unknown[], unknown[]]>([
  [
    "chat.send",
    [turn, { ...turn, mode: "ensemble", messages: many(100, message) }],
    [
      { ...turn, messages: many(101, message) },
      { ...turn, prompt: "" },
      { ...turn, messages: [{ role: "system", content: "c" }] },
      { ...turn, mode: "solo" },
      { ...turn, model: { vendor: "v" } },
      { ...turn, extra: 1 },
    ],
  ],
  ["commands.execute", [{ args: {}, confirmed: true }], [{ confirmed: true }]],
  ["models.setFallbacks", [{ models: [] }], [{ models: many(6, { vendor: "v", modelId: "m" }) }]],
  ["projects.create", [{ title: "t" }], [{}, { title: "t".repeat(201) }]],
  ["artifacts.list", [{ kind: "all", query: "", limit: 1 }], [{ kind: "all", limit: 1 }]],
  [
    "artifacts.create",
    [artifact],
    [
      { ...artifact, kind: "all" },
      { ...artifact, tags: many(21, "t") },
      { ...artifact, status: undefined },
    ],
  ],
  ["teams.get", [{ id }], [{ id: "1234567" }]],
  [
    "collaboration.updateCanvasPositions",
    [{ roomId: id, positions: many(500, position) }],
    [
      { roomId: id, positions: [] },
      { roomId: id, positions: many(501, position) },
    ],
  ],
  [
    "collaboration.sendWhiteboardUpdate",
    [{ boardId: id, updateBase64: "a".repeat(1_400_000) }],
    [{ boardId: id, updateBase64: "a".repeat(1_400_001) }],
  ],
  [
    "identity.restoreFromRecoveryPhrase",
    [{ candidateRecoveryPhrase: "w" }],
    // Put together here, since no text of the contract may declare this field.
    [Object.fromEntries([["recoveryPhrase", "w"]])],
  ],
  ["agents.deviceRuns", [{}], [undefined, null]],
  ["system.getUsageDashboard", [undefined], [{}, null]],
  ["tesk.inspectEnvelope", [{ envelopeJson: "{}" }], [{ envelopeJson: "1" }]],
])("%s takes what it should", (channel, accepted, refused) => {
  const [namespace = "", method = ""] = channel.split(".");
  const params = getMethod(namespace, method)?.params ?? null;
  expect(accepted.map((payload) => validate(params, payload).ok)).toEqual(accepted.map(() => true));
  expect(refused.map((payload) => validate(params, payload).ok)).toEqual(refused.map(() => false));
});
