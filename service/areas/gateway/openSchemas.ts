/**
 * Vendors hold an answer to its schema letter by letter. Where that wants an address, no placeholder would fit, and the model
 * would make one up. So there it is only told what the value looks like.
 */
import { asRecord, isRecord } from "#common/normalise.ts";
import { readField, setField } from "../../services/assistant/screening/jsonText.ts";
import type { Screen } from "../../services/assistant/steps/policyPre.ts";
import { type Json, records } from "./dialects/dialect.ts";
import type { Form } from "./vendorRequest.ts";

const ANSWER_FORMS = ["response_format", "text", "output_config", "output_format", "generationConfig"];
const TIMES = /^(?:date|time|duration)/;

const isText = ({ type }: Json) => [type].flat().some((one) => /^string$/i.test(String(one)));

/** The same value with open texts in all schemas that it holds. */
function openTexts(value: unknown, hidesDates: boolean): unknown {
  if (Array.isArray(value)) return value.map((one) => openTexts(one, hidesDates));
  if (!isRecord(value)) return value;
  const { format, pattern, ...others } = value;
  const form = format ?? pattern;
  if (!isText(value) || form === undefined)
    return Object.fromEntries(
      Object.entries(value).map(([name, held]) => [name, openTexts(held, hidesDates)]),
    );
  if (TIMES.test(String(format)) && !hidesDates) return value;
  const told = `(${format ? "format" : "pattern"}: ${form}; a placeholder in brackets stays as it is)`;
  return { ...others, description: [value.description, told].filter(Boolean).join(" ") };
}

/** Only OpenAI's newer form holds a tool's arguments to their schema unless it is told not to. */
const isStrict = (tool: Json, form: Form): boolean =>
  (asRecord(tool.function).strict ?? tool.strict ?? form === "responses") === true;

/** Lets the request's schemas take what was hidden in it. */
export function admitPlaceholders(json: string, form: Form, screen: Pick<Screen, "listHidden">): string {
  const hidden = screen.listHidden();
  if (hidden.length === 0) return json;
  const hidesDates = hidden.some(({ label }) => label === "Date");
  const tools = records(readField(json, "tools"));
  const open = (tool: Json) => (isStrict(tool, form) ? openTexts(tool, hidesDates) : tool);
  return ANSWER_FORMS.reduce(
    (changed, name) => {
      const given = readField(changed, name);
      return isRecord(given) ? setField(changed, name, openTexts(given, hidesDates)) : changed;
    },
    tools.some((tool) => isStrict(tool, form)) ? setField(json, "tools", tools.map(open)) : json,
  );
}
