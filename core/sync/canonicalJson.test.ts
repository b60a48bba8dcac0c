/*
 * Compares canonicalJson with texts written out by hand, first for the order of fields, missing
 * values and escapes, then for numbers.
 */
import { expect, test } from "vitest";
import { canonicalJson } from "./canonicalJson.ts";

test("a value has one text, whatever the order of its fields", () => {
  const cases: [unknown, string][] = [
    [{ b: 1, a: [2, { d: null, c: true }], B: "" }, '{"B":"","a":[2,{"c":true,"d":null}],"b":1}'],
    [{ é: 1, z: 2, "😀": 3, "\ufb33": 4 }, '{"z":2,"é":1,"😀":3,"\ufb33":4}'],
    [{ label: undefined, x: [undefined] }, '{"x":[null]}'],
    ['ä"\\\n\u0007€', '"ä\\"\\\\\\n\\u0007€"'],
    [[[], {}], "[[],{}]"],
  ];
  for (const [value, text] of cases) {
    expect(canonicalJson(value)).toBe(text);
    // The round trip plays the receiver: { label: undefined, x: [undefined] } arrives there as {
    // x: [null] }, and both must give '{"x":[null]}'.
    expect(canonicalJson(JSON.parse(JSON.stringify(value)))).toBe(text);
  }
});

// The number samples that RFC 8785 gives in its appendix B.
test("numbers are written in their shortest form", () => {
  const samples: [string, string][] = [
    ["0000000000000000", "0"],
    ["8000000000000000", "0"],
    ["0000000000000001", "5e-324"],
    ["7fefffffffffffff", "1.7976931348623157e+308"],
    ["4340000000000000", "9007199254740992"],
    ["4430000000000000", "295147905179352830000"],
    ["44b52d02c7e14af5", "9.999999999999997e+22"],
    ["44b52d02c7e14af6", "1e+23"],
    ["444b1ae4d6e2ef4e", "999999999999999700000"],
    ["444b1ae4d6e2ef50", "1e+21"],
    ["3eb0c6f7a0b5ed8d", "0.000001"],
    ["41b3de4355555556", "333333333.3333334"],
    ["becbf647612f3696", "-0.0000033333333333333333"],
    ["43143ff3c1cb0959", "1424953923781206.2"],
  ];
  // Samples are bits, not literals, so no parser rounds them first: those ending in af5 and af6
  // are neighbours and still need different texts.
  for (const [bits, text] of samples)
    expect(canonicalJson(Buffer.from(bits, "hex").readDoubleBE())).toBe(text);
});
