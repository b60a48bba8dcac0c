/// <reference types="vite/types/importMeta.d.ts" />
/**
 * Asks the real vendors, for maintainers before a release: every offered model of each vendor whose key is in the
 * environment gets one tiny question for each way of asking. `npm run vendors` starts it. The keys are named like
 * OPENAI_API_KEY, GOOGLE_API_KEY or XAI_API_KEY, after the ids in `common/vendors.ts`; Azure needs AZURE_ENDPOINT and
 * AZURE_DEPLOYMENT as well, and AZURE_API_VERSION for its dated interface. It costs a few cents a vendor.
 */
import { ANSWERING_MODEL_HEADER } from "#common/api/gateway.ts";
import { parseJson } from "#common/normalise.ts";
import { KEY_VENDOR_IDS, type KeyVendorId, vendorLabel } from "#common/vendors.ts";
import { messageOf } from "#node/errors.ts";
import { callVendor, type FailedCall, type VendorCall } from "#node/vendors/call.ts";
import { supports } from "#node/vendors/capabilities.ts";
import { listModels } from "#node/vendors/catalogue.ts";
import { hideCredential, readErrorReason } from "#node/vendors/refusals.ts";
import { originsFromEnvironment, VENDORS, type VendorConnection } from "#node/vendors/vendors.ts";
import { register, startTestCloud } from "#service/testing/testCloud.ts";

/** A red square. Some vendors refuse pictures of a few points. */
const PICTURE =
  "iVBORw0KGgoAAAANSUhEUgAAAEAAAABACAIAAAAlC+aJAAAAT0lEQVR42u3PQQkAAAgEsIt0/VMYyQi+hcEKLNO+FgEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQGBywIOCwEeSeOWzwAAAABJRU5ErkJggg==";
const QUESTION = "Reply with OK.";
const SCHEMA = {
  type: "object",
  properties: { colour: { type: "string" } },
  required: ["colour"],
  additionalProperties: false,
};

interface Result {
  readonly costUsd: number;
  /** In the vendor's words; undefined when it answered. */
  readonly failure?: string;
}
interface AskedModel {
  readonly connection: VendorConnection;
  readonly modelId: string;
}
/** Gives undefined where the application does not offer the way for this model. */
type Way = (model: AskedModel) => Promise<Result | undefined>;

const nameOf = ({ connection: { vendor }, modelId }: AskedModel) => `${vendor}:${modelId}`;

const listModelsOf = ({ vendor, deployment = "" }: VendorConnection): string[] =>
  vendor === "azure"
    ? [deployment]
    : listModels().flatMap((model) => (model.vendor === vendor ? model.modelId : []));

const nameKey = (vendor: KeyVendorId): string => `${vendor.toUpperCase()}_API_KEY`;

function readConnections(env: NodeJS.ProcessEnv): VendorConnection[] {
  return KEY_VENDOR_IDS.flatMap((vendor) => {
    const credential = env[nameKey(vendor)];
    if (!credential) return [];
    if (vendor !== "azure") return { vendor, credential };
    const { AZURE_ENDPOINT: endpoint, AZURE_DEPLOYMENT: deployment, AZURE_API_VERSION: apiVersion } = env;
    return { vendor, credential, endpoint, deployment, apiVersion };
  });
}

/** The ways of a chat, which asks the vendor directly. */
function createChatWays(origins: VendorCall["origins"]) {
  const ask =
    (options: Partial<VendorCall> = {}): Way =>
    async ({ connection, modelId }) => {
      let failedUsd = 0;
      try {
        const { costUsd } = await callVendor({
          connection,
          modelId,
          messages: [{ role: "user", content: QUESTION }],
          origins,
          onFailedCall: (call: FailedCall) => {
            failedUsd += call.costUsd;
          },
          ...options,
        });
        return { costUsd: costUsd + failedUsd };
      } catch (failure) {
        return { costUsd: failedUsd, failure: messageOf(failure) };
      }
    };
  const where =
    (capability: "pictures" | "webSearch", way: Way): Way =>
    async (model) =>
      supports({ vendor: model.connection.vendor, modelId: model.modelId }, capability)
        ? way(model)
        : undefined;
  const files = [{ name: "red.png", mediaType: "image/png", base64: PICTURE }];
  return {
    plain: ask(),
    streamed: ask({ onText: () => {} }),
    picture: where("pictures", ask({ messages: [{ role: "user", content: QUESTION, files }] })),
    search: where("webSearch", ask({ webSearch: true })),
  };
}

/** The ways of programs, which ask through the service's gateway. It needs no server: nothing but the vendor is remote. */
async function createProgramWays(
  connections: readonly VendorConnection[],
  vendorOrigins: VendorCall["origins"] = {},
) {
  const keys = connections.map(({ vendor, credential }) => [
    `CORVANE_VENDOR_KEY_${vendor.toUpperCase()}`,
    credential,
  ]);
  const cloud = startTestCloud({ vendorOrigins, env: Object.fromEntries(keys) });
  const user = await register(cloud, "maintainer@example.org");
  const { key } = (await user.post("/v1/api-keys")).body;

  async function ask(asked: AskedModel, path: string, body: object): Promise<Result | undefined> {
    const { connection, modelId } = asked;
    const reply = await cloud.request(`http://127.0.0.1:4000${path}`, {
      method: "POST",
      headers: { authorization: `Bearer ${key}`, "content-type": "application/json" },
      body: JSON.stringify(body),
    });
    const text = await reply.text();
    if (text.includes("cannot be passed on to a model of another vendor")) return undefined;
    const booked = cloud.db
      .prepare<unknown[], { costUsd: number }>(
        "SELECT cost_usd AS costUsd FROM calls WHERE vendor = ? AND model = ? ORDER BY key DESC LIMIT 1",
      )
      .get(connection.vendor, modelId);
    const costUsd = booked?.costUsd ?? 0;
    const answering = reply.headers.get(ANSWERING_MODEL_HEADER);
    if (!reply.ok) return { costUsd, failure: String(readErrorReason(parseJson(text), "") ?? text) };
    return { costUsd, ...(answering !== nameOf(asked) && { failure: `${answering} answered.` }) };
  }
  const prompt = "Name a colour.";
  const messages = [{ role: "user", content: prompt }];
  /** As programs for most vendors do. */
  const askChat = (asked: AskedModel, more: object) =>
    ask(asked, "/v1/chat/completions", { model: nameOf(asked), messages, ...more });

  const tool: Way = (asked) => {
    const parameters = { name: "note", description: "Notes a colour.", parameters: SCHEMA };
    return askChat(asked, { tools: [{ type: "function", function: parameters }] });
  };
  /** A session of a coding tool, in which another vendor's model has worked so far. */
  const session: Way = (asked) => {
    const call = { type: "tool_use", id: "functions.note:0", name: "note", input: { colour: "red" } };
    const result = { type: "tool_result", tool_use_id: call.id, content: "Noted." };
    return ask(asked, "/v1/messages", {
      model: nameOf(asked),
      max_tokens: 8_000,
      tools: [{ name: "note", description: "Notes a colour.", input_schema: SCHEMA }],
      messages: [...messages, { role: "assistant", content: [call] }, { role: "user", content: [result] }],
    });
  };
  const schema: Way = (asked) => {
    const { protocol } = VENDORS[asked.connection.vendor];
    if (protocol === "anthropic")
      return ask(asked, "/v1/messages", {
        model: nameOf(asked),
        max_tokens: 8_000,
        messages,
        output_config: { format: { type: "json_schema", schema: SCHEMA } },
      });
    if (protocol === "google")
      return ask(asked, `/v1beta/models/${nameOf(asked)}:generateContent`, {
        contents: [{ role: "user", parts: [{ text: prompt }] }],
        generationConfig: { responseMimeType: "application/json", responseJsonSchema: SCHEMA },
      });
    const json_schema = { name: "colour", strict: true, schema: SCHEMA };
    return askChat(asked, { response_format: { type: "json_schema", json_schema } });
  };
  /** Azure's deployments belong to a user, and no shared key reaches them. */
  const whereShared =
    (way: Way): Way =>
    async (asked) =>
      asked.connection.vendor === "azure" ? undefined : way(asked);
  return {
    ways: { tool: whereShared(tool), session: whereShared(session), schema: whereShared(schema) },
    close: () => cloud.close(),
  };
}

/** Prints a line for each model, and below it what failed. Gives the number of failures. */
export async function askVendors(env: NodeJS.ProcessEnv, print: (line: string) => void): Promise<number> {
  const connections = readConnections(env);
  if (connections.length === 0) {
    print(`No vendor's key is in the environment. They are named ${KEY_VENDOR_IDS.map(nameKey).join(", ")}.`);
    return 0;
  }
  const origins = originsFromEnvironment(env);
  const programs = await createProgramWays(connections, origins);
  const ways = Object.entries<Way>({ ...createChatWays(origins), ...programs.ways });

  async function askAllWays(asked: AskedModel) {
    const results: [string, Result | undefined][] = [];
    // One after the other: a new key may ask only a few questions at once.
    for (const [name, way] of ways) results.push([name, await way(asked)]);
    return { asked, results };
  }
  const running = connections.flatMap((connection) =>
    listModelsOf(connection).map((modelId) => askAllWays({ connection, modelId })),
  );
  let failures = 0;
  let totalUsd = 0;
  for (const model of running) {
    const { asked, results } = await model;
    const { vendor, credential } = asked.connection;
    const costUsd = results.reduce((sum, [, result]) => sum + (result?.costUsd ?? 0), 0);
    const words = results.map(
      ([name, result]) => `${name} ${!result ? "–" : result.failure ? "FAILED" : "ok"}`,
    );
    print(`${vendorLabel(vendor)} · ${asked.modelId}: ${words.join(", ")} ($${costUsd.toFixed(4)})`);
    for (const [name, result] of results) {
      if (!result?.failure) continue;
      failures += 1;
      print(`    ${name}: ${hideCredential(result.failure, credential)}`);
    }
    totalUsd += costUsd;
  }
  await programs.close();
  print(`${failures === 0 ? "Nothing" : failures} failed. All of it cost $${totalUsd.toFixed(2)}.`);
  return failures;
}
