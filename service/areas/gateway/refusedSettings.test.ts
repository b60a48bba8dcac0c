/*
 * Plays vendors that refuse a setting by name, and checks what `ask` sends again, what it
 * remembers and which refusal the program reads. The `send` callbacks stand for the vendor, and
 * most record each request, so that the repeats show. What was learned lives in the object from
 * `createRefusedSettings`, so each test makes its own, and the order of the calls within a test
 * matters.
 */
import { expect, test } from "vitest";
import { createRefusedSettings } from "./refusedSettings.ts";

test("what a model refuses is left out from then on for that account alone, and long values are not kept", async () => {
  const refusedSettings = createRefusedSettings();
  const sent: string[] = [];
  const ask = async (name: string, seed: unknown) => {
    sent.length = 0;
    await refusedSettings.ask(name, JSON.stringify({ model: "m", seed }), async (json) => {
      sent.push(json);
      if (!json.includes("seed")) return new Response("{}");
      return Response.json({ error: { message: "Unsupported parameter: 'seed'" } }, { status: 400 });
    });
    return sent.length;
  };
  // Ada's first request goes out with the seed and again without it. Her second leaves it out at
  // once, and Bea's has to learn it anew.
  expect([await ask("ada m", 7), await ask("ada m", 7), await ask("bea m", 7)]).toEqual([2, 1, 2]);
  const long = "x".repeat(1_000);
  // A setting is remembered together with its value, and 1,000 letters exceed the 200 that are
  // kept, so the second request is refused again.
  expect([await ask("ada m", long), await ask("ada m", long)]).toEqual([2, 2]);
});

test.each([
  ["Please reduce the length of the messages", "no such setting"],
  ["input length and `max_tokens` exceed context limit", "max_tokens: Field required"],
])("a program whose temperature is left out reads what else is wrong: %s", async (reason, without) => {
  const refusedSettings = createRefusedSettings();
  const ask = async (messages: string) => {
    const body = JSON.stringify({ messages, temperature: 0, max_tokens: 9 });
    const reply = await refusedSettings.ask("ada m", body, async (json) => {
      const { temperature, max_tokens } = JSON.parse(json);
      if (temperature === undefined && messages === "short") return new Response("{}");
      // In the second case `max_tokens` is named, so its 9 is sent as `max_completion_tokens`,
      // which brings "Field required". The program did send `max_tokens`, so it must read the
      // earlier refusal that named it.
      const refusal = max_tokens === undefined ? without : reason;
      const message = temperature === undefined ? refusal : "Unsupported parameter: 'temperature'";
      return Response.json({ error: { message } }, { status: 400 });
    });
    return reply.text();
  };
  expect(await ask("long")).toContain(reason);
  // Only a request that succeeds in the end teaches anything, so the long one before has left no
  // trace.
  expect(await ask("short")).toBe("{}");
  // Now it is known that the model takes no temperature.
  expect(await ask("long")).toContain(reason);
});

test("a refused setting is found also where its vendor writes the name in another way", async () => {
  const sent: string[] = [];
  const body = JSON.stringify({ model: "m", presence_penalty: 0 });
  await createRefusedSettings().ask("ada m", body, async (json) => {
    sent.push(json);
    if (!json.includes("presence_penalty")) return new Response("{}");
    // The name is matched in camel case too, but only where it stands as a name: here after a
    // colon and at the end.
    const error = "Argument not supported on this model: presencePenalty";
    return Response.json({ code: "Client specified an invalid argument", error }, { status: 400 });
  });
  expect(sent).toEqual([body, '{"model":"m"}']);
});

test("what a model refuses only while it thinks is sent where it shall not think", async () => {
  const refusedSettings = createRefusedSettings();
  const sent: string[][] = [];
  const ask = (body: object) =>
    refusedSettings.ask("ada m", JSON.stringify(body), async (json) => {
      const names = Object.keys(JSON.parse(json));
      sent.push(names);
      if (!names.includes("thinking") || !names.includes("temperature")) return new Response("{}");
      const message = "`temperature` may only be set to 1 when thinking is enabled.";
      return Response.json({ error: { message } }, { status: 400 });
    });
  for (const more of [{ thinking: { type: "enabled" } }, { thinking: { type: "enabled" } }, {}])
    await ask({ temperature: 0, ...more });
  // What is remembered holds the kind of thinking beside the value 0. So the second request drops
  // the temperature at once, while the third, which doesn't think, keeps it.
  expect(sent).toEqual([["temperature", "thinking"], ["thinking"], ["thinking"], ["temperature"]]);
});

test("a conversation that began without thinking goes on so, and the next one thinks again", async () => {
  const refusedSettings = createRefusedSettings();
  const sent: string[] = [];
  const ask = (messages: string) =>
    refusedSettings.ask(
      "ada m",
      JSON.stringify({ messages, thinking: { type: "enabled" } }),
      async (json) => {
        sent.push(Object.keys(JSON.parse(json)).join());
        if (!json.includes("begun") || !json.includes("thinking")) return new Response("{}");
        const message =
          "messages.1.content.0.type: Expected `thinking`, but found `tool_use`. When `thinking` is enabled, a final `assistant` message must start with a thinking block.";
        return Response.json({ error: { message } }, { status: 400 });
      },
    );
  // The refusal names `messages.1`, so leaving out `thinking` helps here but is not remembered.
  await ask("begun");
  await ask("new");
  expect(sent).toEqual(["messages,thinking", "messages", "messages,thinking"]);
});

test("a program reads that its conversation can't be held, and no setting is left out for that", async () => {
  const refusedSettings = createRefusedSettings();
  const sent: string[] = [];
  const ask = async (body: object, ...refusals: object[]) => {
    const reply = await refusedSettings.ask("ada m", JSON.stringify(body), async (json) => {
      sent.push(Object.keys(JSON.parse(json)).join());
      const error = refusals.shift();
      return error ? Response.json({ error }, { status: 400 }) : new Response("{}");
    });
    return reply.text();
  };
  const message = "cache_control: not supported with thread";
  const unheld = { message, details: { error_code: "thread_unsupported_request" } };
  const held = { cache_control: {}, thread: {} };
  // `top_k` is left out first. The second refusal names `cache_control`, yet its `thread_` code
  // ends the repeats before any name is looked for.
  expect(await ask({ top_k: 5, ...held }, { message: "top_k: not supported" }, unheld)).toContain(message);
  // These names are never left out. A repeat would find no refusal left, get "{}" and add an entry
  // to `sent`.
  for (const name of ["thread", "conversation", "cachedContent"])
    expect(await ask({ [name]: "held" }, { message: `${name}: not supported` })).toContain(name);
  const names = ["top_k,cache_control,thread", "cache_control,thread", "thread", "conversation"];
  expect(sent).toEqual([...names, "cachedContent"]);
});
