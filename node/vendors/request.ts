/** A question as its vendor is sent it. Chats, private mode and the gateway for other programs all ask with it. */
import { asRecord } from "#common/normalise.ts";
import { isLoopbackHost } from "../privateAddress.ts";
import { sha256Hex } from "../sha256Hex.ts";
import { writeRouting } from "./blockedMakers.ts";
import { refuses, searchesWeb } from "./capabilities.ts";
import { type ModelRef, refer } from "./catalogue.ts";
import { type Json, type Question, textIn } from "./formats/format.ts";
import { FORMATS } from "./formats/formats.ts";
import {
  assertHttps,
  mustAskForCounts,
  nameInRequest,
  questionAddress,
  VENDORS,
  type VendorConnection,
  type VendorProtocol,
} from "./vendors.ts";

export interface VendorQuestion {
  readonly connection: VendorConnection;
  readonly modelId: string;
  readonly question: Question;
  readonly isStream: boolean;
  /** Left out, it follows from the model and the question. */
  readonly protocol?: VendorProtocol | undefined;
  /** Stands in for the vendor's own scheme and host. */
  readonly origin?: string | undefined;
}

export interface VendorRequest {
  readonly protocol: VendorProtocol;
  readonly url: string;
  readonly headers: Record<string, string>;
  readonly body: Json;
}

/** Some can search the web, or call tools, only in OpenAI's newer form. */
export function protocolFor(
  model: ModelRef,
  question: Pick<Question, "webSearch" | "tools">,
): VendorProtocol {
  const { vendor } = model;
  const searches = searchesWeb(model, question) && (vendor === "openai" || vendor === "xai");
  const calls = question.tools.length > 0 && vendor === "openai" && refuses(model, "toolsInChat");
  return searches || calls ? "responses" : VENDORS[vendor].protocol;
}

export function addressOf(...asked: Parameters<typeof questionAddress>): string {
  const address = questionAddress(...asked);
  // A server on this computer needs no encryption. Ollama has none, and stands where its operator has put it.
  const { protocol, hostname } = new URL(address);
  const needsNone = isLoopbackHost(hostname) || asked[0].vendor === "ollama";
  if (protocol !== "http:" || !needsNone) assertHttps(address);
  return address;
}

/** Most vendors refuse a longer name of a tool, or one with a dot, and with it the request. Servers of tools give some. */
const LONGEST_NAME = 64;
const USUAL_NAME = /^[\w-]*$/;

/** The tool's name as every vendor takes it: always the same one. */
export const fitToolName = (name: string): string => {
  if (name.length <= LONGEST_NAME && USUAL_NAME.test(name)) return name;
  const mark = sha256Hex(name).slice(0, 9);
  return `${name.slice(0, LONGEST_NAME - mark.length - 1).replace(/[^\w-]/g, "_")}_${mark}`;
};

function fitToolNames(question: Question): Question {
  const { tools, turns, toolChoice } = question;
  const shorten = <Named extends { readonly name: string }>(named: Named): Named => ({
    ...named,
    name: fitToolName(named.name),
  });
  return {
    ...question,
    tools: tools.map(shorten),
    turns: turns.map(({ role, parts }) => ({
      role,
      parts: parts.map((part) => (part.kind === "call" || part.kind === "result" ? shorten(part) : part)),
    })),
    toolChoice: typeof toolChoice === "object" ? shorten(toolChoice) : toolChoice,
  };
}

/** A model that can't be made to call a tool is told to. */
function fitToolChoice(question: Question, model: ModelRef): Question {
  const { toolChoice, system, ...others } = question;
  if (!toolChoice || toolChoice === "none" || !refuses(model, "forcedTool")) return question;
  const which = typeof toolChoice === "object" ? `the tool "${toolChoice.name}"` : "one of the tools";
  const wish = `Answer by calling ${which}, not with a text alone.`;
  return { ...others, system: [system, wish].filter(Boolean).join("\n\n") };
}

/** Several vendors refuse to answer in JSON where nobody has spoken of it. */
function askForJson(question: Question): Question {
  const { turns, answerForm } = question;
  const last = turns.at(-1);
  const isNamed = turns.some(({ role, parts }) => role === "user" && /json/i.test(textIn(parts)));
  if (!last || answerForm?.schema || isNamed) return question;
  const parts = [...last.parts, { kind: "text", text: "Answer in JSON." } as const];
  return { ...question, turns: [...turns.slice(0, -1), { ...last, parts }] };
}

/**
 * Whether an object of the schema leaves its names to the answer, such as values by their substance. Claude may use no name
 * that the schema lacks, and would leave it empty.
 */
function hasOpenNames(schema: unknown): boolean {
  if (Array.isArray(schema)) return schema.some(hasOpenNames);
  const { type, properties, additionalProperties } = asRecord(schema);
  const isNameless = Object.keys(asRecord(properties)).length === 0 && additionalProperties !== false;
  return (
    ([type].flat().includes("object") && isNameless) || Object.values(asRecord(schema)).some(hasOpenNames)
  );
}

/** A vendor that can't be held to a form gets it as an instruction. */
function fitAnswerForm(question: Question, model: ModelRef): Question {
  const { answerForm, system } = question;
  if (!answerForm) return question;
  const { name, schema } = answerForm;
  const isRefused =
    (question.tools.length > 0 && refuses(model, "jsonWithTools")) ||
    (model.vendor === "anthropic" && hasOpenNames(schema));
  if (!isRefused && !refuses(model, schema ? "schema" : "json")) return askForJson(question);
  const wish = `Answer with one JSON value alone, without a code fence${schema ? `, of this schema: ${JSON.stringify(schema)}` : "."}`;
  return {
    ...question,
    system: [system, wish].filter(Boolean).join("\n\n"),
    answerForm: isRefused || refuses(model, "json") ? undefined : { name },
  };
}

export function writeRequest({
  connection,
  modelId,
  question,
  isStream,
  origin,
  ...asked
}: VendorQuestion): VendorRequest {
  const model = refer(connection, modelId);
  const protocol = asked.protocol ?? protocolFor(model, question);
  const { writeQuestion } = FORMATS[protocol];
  // A vendor's key stands in one place, whatever the form.
  const { headers } = FORMATS[VENDORS[model.vendor].protocol];
  return {
    protocol,
    url: addressOf(connection, { model: modelId, origin, stream: isStream, protocol }),
    headers: { "content-type": "application/json", ...headers(connection.credential) },
    body: {
      ...writeQuestion({
        question: {
          ...fitAnswerForm(fitToolChoice(fitToolNames(question), model), model),
          webSearch: searchesWeb(model, question),
        },
        model,
        name: nameInRequest(connection, modelId),
        isStream,
        asksForCounts: mustAskForCounts(connection),
      }),
      ...writeRouting(connection),
    },
  };
}
