/** What the account's rules want a model to be told, added to the instructions that a program has written in its own form. */
import { asRecord, asText } from "#common/normalise.ts";
import { readField, setField } from "../../services/assistant/screening/jsonText.ts";
import type { Screen } from "../../services/assistant/steps/policyPre.ts";
import { records } from "./dialects/dialect.ts";
import type { Form } from "./vendorRequest.ts";

function addInstruction(json: string, form: Form, text: string): string {
  if (form === "chat") {
    const messages = [{ role: "system", content: text }, ...records(readField(json, "messages"))];
    return setField(json, "messages", messages);
  }
  if (form === "generate") {
    const { parts, ...rest } = asRecord(readField(json, "systemInstruction"));
    return setField(json, "systemInstruction", { ...rest, parts: [...records([parts].flat()), { text }] });
  }
  const name = form === "responses" ? "instructions" : "system";
  const given = readField(json, name);
  const added = Array.isArray(given)
    ? [...given, { type: "text", text }]
    : [asText(given), text].filter(Boolean).join("\n\n");
  return setField(json, name, added);
}

/** A rule that leads away from a subject counts on the model to know of it: such an answer is not checked by it again. */
export async function tellRedirects(json: string, form: Form, { policies, hide }: Screen): Promise<string> {
  const redirects = policies.writeRedirects();
  return redirects ? addInstruction(json, form, await hide(redirects)) : json;
}
