/** The conformance check of a Tesk conversation. It reports every broken rule, each behind the path of its field. */
import { isRecord } from "#common/normalise.ts";

/**
 * The limits are inclusive: a title of 1000 characters passes and one of 1001 fails. Lengths are
 * those of JavaScript strings, in UTF-16 units, so many emoji count as two.
 */
export const TESK_LIMITS = {
  id: 256,
  toolName: 128,
  tools: 32,
  title: 1000,
  project: 256,
  messages: 10_000,
  text: 1_048_576,
  blocks: 256,
  tags: 128,
  toolChain: 32,
  metadataKeys: 64,
  artifactTitle: 512,
} as const;

const ROLES = ["user", "assistant", "system", "tool"];
const PRIVACY_LEVELS = ["personal", "shared", "public"];
const STATUSES = ["complete", "in_progress", "error"];
const BLOCK_TYPES = [
  "text",
  "image",
  "file",
  "code",
  "thinking",
  "artifact_ref",
  "audio",
  "video",
  "pdf",
  "latex",
];
const ARTIFACT_TYPES = ["code", "html", "svg", "markdown", "react", "text"];

/** The text field that a block of each type must have, and whether its length is limited. */
const BLOCK_FIELDS = new Map<unknown, readonly [field: string, limited: boolean]>([
  ["thinking", ["text", true]],
  ["artifact_ref", ["id", false]],
  ["code", ["code", true]],
  ["latex", ["text", false]],
  ["text", ["text", true]],
]);

type Fields = Record<string, unknown>;
/**
 * Checks yield their messages one by one, which lets the caller count errors without storing them.
 * A check called without `yield*` does nothing at all, since a generator runs when it is iterated.
 */
type Errors = Generator<string, void>;
type Check = (fields: Fields, path: string) => Errors;

/** A list counts as an object without fields. */
export const fieldsOf = (value: unknown): Fields | undefined =>
  typeof value === "object" && value !== null ? (value as Fields) : undefined;

/**
 * Anything but a string passes. For optional fields this means that the type is not checked:
 * `title: 5` brings no error.
 */
function* checkLength(value: unknown, path: string, most: number): Errors {
  if (typeof value === "string" && value.length > most) yield `${path}: must not exceed ${most} characters`;
}

/**
 * Reports one error at most. Blanks count as a value here, unlike in the envelope's own id.
 */
function* checkRequired(value: unknown, path: string, most: number): Errors {
  if (typeof value !== "string" || value === "") yield `${path}: required`;
  else yield* checkLength(value, path, most);
}

/**
 * Compares strictly, so null and `"User"` are both refused. Undefined is refused too; callers with
 * an optional field test for it first.
 */
function* checkOneOf(value: unknown, path: string, allowed: readonly unknown[]): Errors {
  if (!allowed.includes(value)) yield `${path}: must be one of ${allowed.join(", ")}`;
}

function* checkNames(names: readonly unknown[], path: string): Errors {
  for (const [at, name] of names.entries())
    if (typeof name !== "string" || name === "" || name.length > TESK_LIMITS.toolName)
      yield `${path}[${at}]: must be a non-empty string ≤ ${TESK_LIMITS.toolName} chars`;
}

/**
 * Undefined means the field is absent and passes; null does not. A list that is too long still has
 * its items checked: 129 tags with one of them empty give two errors.
 */
function* checkNameList(value: unknown, path: string, most: number, notAList: string): Errors {
  if (value === undefined) return;
  // `return yield` hands out the message and then ends the check, so the lines below can rely on a
  // list.
  if (!Array.isArray(value)) return yield `${path}: ${notAList}`;
  if (value.length > most) yield `${path}: must not exceed ${most} items`;
  yield* checkNames(value, path);
}

/**
 * Applies `check` to the items of an optional list and gives it the path with the index, from 0.
 * An item that is no object is reported and the loop goes on, so later items are still checked.
 */
function* checkObjects(value: unknown, path: string, check: Check): Errors {
  if (value === undefined) return;
  if (!Array.isArray(value)) return yield `${path}: must be an array`;
  for (const [at, item] of value.entries()) {
    const fields = fieldsOf(item);
    if (fields) yield* check(fields, `${path}[${at}]`);
    else yield `${path}[${at}]: must be an object`;
  }
}

/**
 * Counts the top-level keys alone: 64 pass, 65 do not. Values that `isRecord` turns down are
 * passed over without an error.
 */
function* checkMetadata(value: unknown, path: string): Errors {
  if (isRecord(value) && Object.keys(value).length > TESK_LIMITS.metadataKeys)
    yield `${path}: must not exceed ${TESK_LIMITS.metadataKeys} properties`;
}

function* checkBlock(block: Fields, path: string): Errors {
  yield* checkOneOf(block.type, `${path}.type`, BLOCK_TYPES);
  // The type can be any value here, even one that was just reported. A Map finds its own keys and
  // nothing inherited, and a miss leaves `field` undefined. Listed types without an entry, such as
  // `image`, end here as well, with no further rule.
  const [field, limited] = BLOCK_FIELDS.get(block.type) ?? [];
  if (!field) return;
  if (typeof block[field] !== "string") yield `${path}: ${block.type} block requires ${field} (string)`;
  else if (limited) yield* checkLength(block[field], `${path}.${field}`, TESK_LIMITS.text);
}

/**
 * The error names `id` even when the value was read from `call_id`.
 */
function* checkToolCall(call: Fields, path: string): Errors {
  // The runtime writes a call's id as `call_id`.
  yield* checkRequired(call.id ?? call.call_id, `${path}.id`, TESK_LIMITS.id);
  yield* checkRequired(call.name, `${path}.name`, TESK_LIMITS.toolName);
}

function* checkCitation({ span, source }: Fields, path: string): Errors {
  // `[1, 2.5]` fails for its second number, `[1]` for its length.
  if (!Array.isArray(span) || span.length !== 2 || !span.every(Number.isInteger))
    yield `${path}.span: must be [integer, integer]`;
  // A missing source, a null one and one without a text as `url` all lead to this same message.
  if (typeof fieldsOf(source)?.url !== "string") yield `${path}.source.url: required`;
}

function* checkArtifact({ id, type, title, content }: Fields, path: string): Errors {
  yield* checkRequired(id, `${path}.id`, TESK_LIMITS.id);
  yield* checkOneOf(type, `${path}.type`, ARTIFACT_TYPES);
  yield* checkRequired(title, `${path}.title`, TESK_LIMITS.artifactTitle);
  // An empty text is allowed, in contrast to the title. The length check below ignores what is not
  // a string, so a wrong type is reported once.
  if (typeof content !== "string") yield `${path}.content: required (string)`;
  yield* checkLength(content, `${path}.content`, TESK_LIMITS.text);
}

function* checkContent(content: unknown, path: string): Errors {
  if (content === undefined || content === null) yield `${path}: required`;
  if (typeof content === "string" && content.length > TESK_LIMITS.text)
    yield `${path}: string content must not exceed ${TESK_LIMITS.text} characters`;
  if (!Array.isArray(content)) return;
  // The blocks are checked even when there are too many of them, unlike the messages of an
  // envelope.
  if (content.length > TESK_LIMITS.blocks) yield `${path}: array must not exceed ${TESK_LIMITS.blocks} items`;
  yield* checkObjects(content, path, checkBlock);
}

/**
 * Messages come out in the order of these calls, which tests compare. The id may be missing, the
 * role and the content may not; the lists are skipped when undefined.
 */
function* checkMessage(message: Fields, path: string): Errors {
  yield* checkLength(message.id, `${path}.id`, TESK_LIMITS.id);
  yield* checkOneOf(message.role, `${path}.role`, ROLES);
  yield* checkContent(message.content, `${path}.content`);
  if (message.status !== undefined) yield* checkOneOf(message.status, `${path}.status`, STATUSES);
  yield* checkObjects(message.tool_calls, `${path}.tool_calls`, checkToolCall);
  yield* checkObjects(message.citations, `${path}.citations`, checkCitation);
  yield* checkObjects(message.artifacts, `${path}.artifacts`, checkArtifact);
  yield* checkMetadata(message.metadata, `${path}.metadata`);
}

function* checkTool(tool: unknown): Errors {
  // Covers undefined, null and the empty string alike.
  if (!tool) return yield "tool: required";
  if (typeof tool === "string") return yield* checkLength(tool, "tool", TESK_LIMITS.toolName);
  if (!Array.isArray(tool)) return yield "tool: must be a string or array of strings";
  // Does not end the check: 33 names with an empty last one give this error and one for
  // `tool[32]`.
  if (tool.length === 0 || tool.length > TESK_LIMITS.tools)
    yield `tool: array must have 1–${TESK_LIMITS.tools} items`;
  yield* checkNames(tool, "tool");
}

/**
 * Goes into the messages when their number is in range, and otherwise stops at one error: 10,001
 * wrong items cost a single line.
 */
function* checkMessages(messages: unknown): Errors {
  if (!Array.isArray(messages)) yield "messages: required, must be an array";
  else if (messages.length === 0) yield "messages: must contain at least one message";
  else if (messages.length > TESK_LIMITS.messages)
    yield `messages: must not exceed ${TESK_LIMITS.messages} items`;
  else yield* checkObjects(messages, "messages", checkMessage);
}

/**
 * The order of the steps is the order in which errors are shown, and with a limit it also decides
 * which ones are kept.
 */
function* checkEnvelope(envelope: Fields): Errors {
  const { tesk, id, privacy, metadata, branches } = envelope;
  // Exactly three numbers: `1.0` and `0.6.0-beta` both fail.
  if (typeof tesk !== "string" || !/^\d+\.\d+\.\d+$/.test(tesk))
    yield 'tesk: must be a semver string (e.g. "0.2.0")';
  // An id of blanks alone is refused, but the length is measured with its blanks.
  if (typeof id !== "string" || id.trim() === "") yield "id: required, must be a non-empty string";
  else yield* checkLength(id, "id", TESK_LIMITS.id);
  yield* checkTool(envelope.tool);
  yield* checkLength(envelope.title, "title", TESK_LIMITS.title);
  yield* checkLength(envelope.project, "project", TESK_LIMITS.project);
  yield* checkMessages(envelope.messages);
  if (privacy !== undefined) yield* checkOneOf(privacy, "privacy", PRIVACY_LEVELS);
  // A missing step on the way gives undefined and skips the rule. A level of null is present, and
  // so it is refused.
  const level = fieldsOf(fieldsOf(metadata)?.tesk_privacy)?.level;
  if (level !== undefined) yield* checkOneOf(level, "metadata.tesk_privacy.level", PRIVACY_LEVELS);
  yield* checkNameList(envelope.tags, "tags", TESK_LIMITS.tags, "must be an array of strings");
  yield* checkNameList(envelope.tool_chain, "tool_chain", TESK_LIMITS.toolChain, "must be an array");
  if (branches !== undefined && !Array.isArray(branches)) yield "branches: must be an array of strings";
  yield* checkMetadata(metadata, "metadata");
}

/** Beyond `mostErrors` they are only counted: a pasted text of a few megabytes can hold millions. */
export function validateTeskEnvelope(
  value: unknown,
  mostErrors = Number.POSITIVE_INFINITY,
): { valid: boolean; errors: string[] } {
  // A list gets through and then fails for its missing fields, so `[]` yields four errors and not
  // the one about the root.
  const envelope = fieldsOf(value);
  if (!envelope) return { valid: false, errors: ["Root must be an object"] };
  const errors: string[] = [];
  let further = 0;
  // Runs to the end even when the list is full, since the rest has to be counted: the limit saves
  // memory, not checking time.
  for (const error of checkEnvelope(envelope)) {
    if (errors.length < mostErrors) errors.push(error);
    else further += 1;
  }
  // Makes the list one longer than `mostErrors`. It comes before `valid` is read, so that with a
  // limit of 0 a broken envelope still counts as invalid.
  if (further > 0) errors.push(`… and ${further} more`);
  return { valid: errors.length === 0, errors };
}
