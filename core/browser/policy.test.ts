import { describe, expect, test, vi } from "vitest";
import { requestAllowed } from "./networkPolicy.ts";
import { classifyTarget, type ElementDescription, type TargetAction } from "./page/classifyTarget.ts";

const blocked = "browser_scheme_blocked";
const inside = "browser_private_address";

describe("where the agent browser may go", () => {
  test.each([
    ["file:///etc/passwd", blocked],
    ["data:text/html,hello", blocked],
    ["javascript:alert(1)", blocked],
    ["wss://shop.example/", blocked],
    ["https://user@shop.example/", blocked],
    ["https://:secret@shop.example/", blocked],
    ["no address", blocked],
    ["", blocked],
    ["http://localhost:3000/", inside],
    ["http://LOCALHOST./", inside],
    ["http://printer.local/", inside],
    ["http://metadata.google.internal/", inside],
    ["http://app.localhost/", inside],
    ["http://127.1/", inside],
    ["http://2130706433/", inside],
    ["http://0x7f.1/", inside],
    ["http://0177.0.0.1/", inside],
    ["http://１２７.０.０.１/", inside],
    ["http://127.0.0.1./", inside],
    ["http://①②⑦.0.0.1/", inside],
    ["http://%31%32%37.0.0.1/", inside],
    ["http://0/", inside],
    ["http://169.254.169.254/latest/meta-data", inside],
    ["http://100.64.0.1/", inside],
    ["http://172.31.255.255/", inside],
    ["http://[::1]/", inside],
    ["http://[::]/", inside],
    ["http://[::ffff:127.0.0.1]/", inside],
    ["http://[::ffff:7f00:1]/", inside],
    ["http://[::127.0.0.1]/", inside],
    ["http://[fd00::1]/", inside],
    ["http://[fe80::1]/", inside],
    ["http://172.32.0.1/", undefined],
    ["http://100.128.0.1/", undefined],
    ["https://[2606:2800:220:1::1]/", undefined],
    ["http://[::ffff:1.2.3.4]/", undefined],
  ])("%s", async (url, error) => {
    const resolve = vi.fn(async () => ["93.184.216.34"]);
    expect(await requestAllowed(url, resolve)).toEqual(error ? { allowed: false, error } : { allowed: true });
    expect(resolve).not.toHaveBeenCalled();
  });

  test.each([
    ["a public address", async () => ["93.184.216.34", "2606:2800:220:1::1"], true],
    ["a private one among public ones", async () => ["93.184.216.34", "10.0.0.1"], false],
    ["no address", async () => [], false],
    ["something that is none", async () => ["shop.example"], false],
    ["no answer", async () => Promise.reject(new Error("ENOTFOUND")), false],
    ["no list", async () => "93.184.216.34" as unknown as string[], false],
  ])("a name with %s", async (_what, resolve, allowed) => {
    expect((await requestAllowed("https://shop.example/", resolve)).allowed).toBe(allowed);
  });
});

describe("what an agent may do with an element", () => {
  const element = (tag: string, given: Partial<ElementDescription> = {}): ElementDescription => ({
    tag,
    attributes: {},
    labels: [],
    text: "",
    value: "",
    inForm: false,
    label: "",
    ...given,
  });
  const field = (attributes: Record<string, string>, given = {}) =>
    element("INPUT", { attributes, ...given });
  const sensitive = "sensitive_target_disabled";

  test.each<[string, ElementDescription | undefined, TargetAction, string]>([
    ["nothing", undefined, "click", "target_not_found"],
    ["a password field", field({ type: "password" }), "find", sensitive],
    ["a password field in capitals", field({ type: "PASSWORD" }), "type", sensitive],
    ["a field named so in its label", field({}, { labels: ["Security", "code"] }), "type", sensitive],
    ["a label broken into lines", field({}, { labels: ["One-time\ncode"] }), "type", sensitive],
    ["a link named Compass", element("A", { text: "Compass" }), "click", sensitive],
    ["a field for passengers", field({ name: "passengers" }, { labels: ["Passagiere"] }), "type", "allowed"],
    ["a passenger's first name", field({ name: "passenger-1" }, { value: "Ricardo" }), "type", "allowed"],
    ["a passenger's card", field({ name: "passenger-card" }), "type", sensitive],
    ["a passenger's passport", field({ name: "passengerPassport" }), "type", sensitive],
    ["a card number to click", field({ autocomplete: "cc-number" }), "click", "allowed"],
    ["a card number to fill in", field({ autocomplete: "cc-number" }), "type", sensitive],
    ["a card number of a section", field({ autocomplete: "billing CC-number" }), "type", sensitive],
    ["a search field", field({ type: "search" }), "type", "allowed"],
    ["a text box that is no field", element("DIV"), "type", "target_not_text_input"],
    ["a field to select from", field({}), "select", "target_not_select"],
    ["a list", element("SELECT"), "select", "allowed"],
    ["a submit button", field({ type: "Submit" }), "click", "consequential"],
    ["a button of a form", element("BUTTON", { inForm: true }), "click", "consequential"],
    ["a button without a form", element("BUTTON"), "click", "allowed"],
    [
      "a plain button of a form",
      element("BUTTON", { inForm: true, attributes: { type: "button" } }),
      "click",
      "allowed",
    ],
    ["a link with a border", element("A", { text: "Border" }), "click", "consequential"],
    ["a button to buy", element("BUTTON", { text: "Buy now" }), "click", "consequential"],
    ["a button to buy, only looked for", element("BUTTON", { text: "Buy now" }), "find", "allowed"],
  ])("%s", (_what, target, action, outcome) => {
    expect(classifyTarget(target, action)).toBe(outcome);
  });
});
