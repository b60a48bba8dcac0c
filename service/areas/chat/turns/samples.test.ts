/** The shared table of what a vendor may receive, sent through a turn of each mode. */
import { expect, test } from "vitest";
import {
  ACCESS,
  CREDENTIALS,
  HARMLESS,
  MIXED,
  PERSONAL,
  type Sample,
  STRICT_DETAILS,
} from "#common/redaction/testing/samples.ts";
import { setUpChatScene } from "../testing/chatScene.ts";

const scene = setUpChatScene();
const ALL = [...CREDENTIALS, ...PERSONAL, ...STRICT_DETAILS];
const PRIVATE = { "X-DW-Privacy-Mode": "private" };
const AS_WRITTEN = { quick_toggles: { "redact-secrets": "off" } };

test.each<[string, preferences: object, headers: Record<string, string>, turn: object, readonly Sample[]]>([
  ["Smart", {}, {}, {}, [...CREDENTIALS, ...ACCESS]],
  ["Smart with the pseudonymiser", { pseudonymizer_mode: "balanced" }, {}, {}, [...CREDENTIALS, ...PERSONAL]],
  ["Private", {}, PRIVATE, {}, [...CREDENTIALS, ...PERSONAL]],
  ["Private, as written", {}, PRIVATE, AS_WRITTEN, [...CREDENTIALS, ...PERSONAL]],
  ["Strict", { pseudonymizer_mode: "strict" }, {}, {}, ALL],
  ["as written", { pseudonymizer_mode: "strict" }, {}, AS_WRITTEN, []],
])("%s", async (_mode, preferences, headers, turn, hidden) => {
  const user = await scene.newUser();
  await user.post("/v1/account/preferences", preferences);
  // All samples and the harmless texts go out in one message, a line each, so that a row needs a
  // single turn.
  const prompt = [...ALL.map(([text]) => text), ...HARMLESS].join("\n");
  await user.ask({ prompt, ...turn }, headers);
  const received = scene.lastQuestion().turns.at(-1)?.content ?? "";
  // A sample is a text followed by the parts of it that must not get out. Only those parts are
  // looked for, since the words around them may well arrive.
  for (const secret of hidden.flatMap(([, ...secrets]) => secrets)) expect(received).not.toContain(secret);
  // Samples are compared by identity, which works because both lists spread the same arrays. In a
  // row that hides anything, a sample of MIXED need not arrive whole. The last row hides nothing,
  // so there even those must.
  const isLeft = (sample: Sample) =>
    !hidden.includes(sample) && !(hidden.length > 0 && MIXED.includes(sample));
  const left = ALL.filter(isLeft).map(([text]) => text);
  for (const text of [...left, ...HARMLESS]) expect(received).toContain(text);
});
