/** Names the JSON blocks of an answer that no program could read. */
import { messageOf } from "#node/errors.ts";

/**
 * A code block that calls itself JSON. Some models add comments or several documents, which have names of their own.
 * The last block of an answer that was cut off has no end.
 */
const JSON_BLOCK = /^([ \t]*)(`{3,}|~{3,})[ \t]*json[ \t]*\n([\s\S]*?)(^\1\2`*[ \t]*$|(?![\s\S]))/gim;

function findProblem(json: string): string | undefined {
  try {
    JSON.parse(json);
    return undefined;
  } catch (failure) {
    return messageOf(failure);
  }
}

/** The parser names the place, or quotes up to ten characters on each side of it. */
function findPlace(json: string, problem: string): number {
  const [, position] = /at position (\d+)/.exec(problem) ?? [];
  if (position !== undefined) return Number(position);
  const [, token = "", dots, around = ""] =
    /^Unexpected token '(.{1,4}?)', (\.{3})?"(.*?)"(?:\.{3})? is not valid JSON$/s.exec(problem) ?? [];
  return around === "" ? json.length : json.indexOf(around) + (dots ? 10 : around.indexOf(token));
}

function describePlace(json: string, problem: string): string {
  const line = json.slice(0, findPlace(json, problem)).split("\n").length;
  const [reason = ""] = /^.*?(?=,? \.{3}"|, "| in JSON| after JSON|$)/s.exec(problem) ?? [];
  return `line ${line}: ${reason.charAt(0).toLowerCase()}${reason.slice(1)}`;
}

/** Empty when all can be read. */
export function describeBrokenJson(answer: string): string {
  const blocks = [...answer.matchAll(JSON_BLOCK)];
  const broken = blocks.flatMap(([, , , written = ""], at) => {
    const json = written.trimEnd();
    const problem = findProblem(json);
    const name = blocks.length === 1 ? "The JSON block" : `JSON block ${at + 1}`;
    return problem ? `> **Checked:** ${name} can't be parsed (${describePlace(json, problem)}).` : [];
  });
  const [, indent, fence, , end] = blocks.at(-1) ?? [];
  // What follows would otherwise stand inside the block.
  const closing = end === "" && broken.length > 0 ? `${indent}${fence}\n\n` : "";
  return closing + broken.join("\n>\n");
}
