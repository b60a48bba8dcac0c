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
  expect([await ask("ada m", 7), await ask("ada m", 7), await ask("bea m", 7)]).toEqual([2, 1, 2]);
  const long = "x".repeat(1_000);
  expect([await ask("ada m", long), await ask("ada m", long)]).toEqual([2, 2]);
});
