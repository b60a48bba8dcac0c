/**
 * Vendors begin to refuse settings that programs have sent for years, such as a temperature. The answer then comes
 * without them: a program can't know what each model takes, least of all where the service has chosen it.
 */
import { asRecord, asText, parseJson } from "#common/normalise.ts";
import { escapeRegExp } from "#common/text.ts";
import { at } from "#node/vendors/fields.ts";
import { parseRefusal, readReason } from "#node/vendors/refusals.ts";
import { toCamelCase } from "../../services/assistant/screening/googleNames.ts";
import { removeField, setField } from "../../services/assistant/screening/jsonText.ts";
import type { Json } from "./dialects/dialect.ts";

/** Without these it would be another question, or an answer that the program can't read. */
const NEEDED =
  /^(?:model|messages|contents|input|instructions|system|systemInstruction|tools|stream|stop|stop_sequences|response_format|output_config|text|generationConfig|n|logprobs|previous_response_id|conversation|thread|cachedContent)$/;

/** Two names for one thing, of which each vendor takes one. */
const OTHER_NAMES: Record<string, string> = {
  max_tokens: "max_completion_tokens",
  max_completion_tokens: "max_tokens",
};

/** Each of the request's settings, which may be many, is looked for in it. */
const LONGEST_REASON = 2_000;

/** What only this conversation has no place for, such as thinking in the midst of one that began without, fits the next. */
const OF_MESSAGES = /\bmessages\.\d/;

/** Each time one more setting is left out. */
const MOST_REPEATS = 8;
/** Of all accounts together, of one model, and in letters: nobody fills the memory with made-up settings. */
const [MOST_MODELS, MOST_SETTINGS, MOST_LETTERS] = [5_000, 30, 200];

/** The setting that the vendor's refusal names, as a name and not as a word of its sentence. */
function findRefused(body: Json, refusal: string): string | undefined {
  const reason = (readReason(parseRefusal(refusal)) ?? "").slice(0, LONGEST_REASON);
  const isNamed = (name: string) =>
    reason.includes(name) && new RegExp(`(?:^|["'\`]|: )${escapeRegExp(name)}(?:["'\`:.]|$)`).test(reason);
  const isNeeded = (name: string) => NEEDED.test(name) && body[name] !== false && body[name] !== "";
  // xAI writes "presencePenalty" of a "presence_penalty".
  return Object.keys(body).find((name) => !isNeeded(name) && [name, toCamelCase(name)].some(isNamed));
}

/** The vendor can't hold this conversation, or no longer does. The program then sends all of it, and needs no setting left out. */
const isAboutThread = (refusal: string) =>
  asText(at(parseJson(refusal), "error", "details", "error_code")).startsWith("thread_");

function leaveOut(json: string, body: Json, name: string): string {
  const other = OTHER_NAMES[name];
  const without = removeField(json, name);
  return other && body[other] === undefined ? setField(without, other, body[name]) : without;
}

const isRefused = ({ status }: Response) => status === 400 || status === 422;

export function createRefusedSettings() {
  /** By account and model. Each setting stands with its value, as a model mostly takes another one. */
  const refused = new Map<string, Set<string>>();
  /** How a model shall think decides what else it takes, such as a temperature. `body` is the program's own request. */
  function nameSetting(
    name: string,
    value: unknown,
    { thinking, reasoning, reasoning_effort }: Json,
  ): string {
    return `${name} ${JSON.stringify([value, asRecord(thinking).type, reasoning, reasoning_effort])}`;
  }

  function remember(model: string, settings: readonly string[]): void {
    if (refused.size === MOST_MODELS) refused.clear();
    const short = settings.filter(({ length }) => length <= MOST_LETTERS);
    refused.set(model, new Set([...(refused.get(model) ?? []), ...short].slice(-MOST_SETTINGS)));
  }

  /** The request without what the model has refused before. */
  function prepare(model: string, json: string): string {
    const known = refused.get(model);
    if (!known) return json;
    const body = asRecord(parseJson(json));
    return Object.entries(body)
      .filter(([name, value]) => known.has(nameSetting(name, value, body)))
      .reduce((left, [name]) => leaveOut(left, body, name), json);
  }

  return {
    /**
     * Asks the model with `send`, and again without what it refuses. `model` names the account too: refusals can repeat a
     * program's own words, and what one of them brings about must change nobody else's requests.
     */
    async ask(model: string, json: string, send: (json: string) => Promise<Response>): Promise<Response> {
      const prepared = prepare(model, json);
      const first = await send(prepared);
      let [asked, response] = [prepared, first];
      const leftOut: string[] = [];
      /** By the setting that each of them names. */
      const refusals = new Map<string, Response>();
      for (let repeats = 0; isRefused(response) && repeats < MOST_REPEATS; repeats++) {
        const body = asRecord(parseJson(asked));
        const refusal = await response.clone().text();
        if (isAboutThread(refusal)) return response;
        const name = findRefused(body, refusal);
        if (!name) break;
        if (!refusals.has(name)) refusals.set(name, response);
        asked = leaveOut(asked, body, name);
        response = await send(asked);
        if (!OF_MESSAGES.test(refusal))
          leftOut.push(nameSetting(name, body[name], asRecord(parseJson(json))));
      }
      // Only what has helped: the request may have been refused for another reason.
      if (response.ok && leftOut.length > 0) remember(model, leftOut);
      if (!isRefused(response)) return response;
      // A conversation is too long without its settings too, and programs begin a shorter one when they read that.
      const lacking = findRefused(asRecord(parseJson(json)), await response.clone().text());
      if (!lacking) return response;
      // The program reads why its own request was refused, not that it lacks what was left out here.
      return refusals.get(lacking) ?? (prepared === json ? first : send(json));
    },
  };
}
