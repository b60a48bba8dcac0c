/**
 * Replies of the daemon, read by the `result` of the bridge's contract: whatever has come, the window gets what the
 * contract promises.
 *
 * - A text is cut to its length. What is no text is an empty one.
 * - A number is finite and not below 0, otherwise 0. Only `true` is a yes.
 * - A list is cut to its length, and leaves out empty texts and what can't be read.
 * - An optional field is there only when it says something: not for an empty text, a no or another kind of value.
 * - What the contract doesn't name is left out.
 */
import { asRecord, clampNumber, cutText, isRecord } from "#common/normalise.ts";
import { type Channel, getMethod, type Result } from "../bridge/contract.ts";
import { type SchemaNode, validate } from "../bridge/schema.ts";
import type { Unread } from "./daemonCommands.ts";

type Fields = Readonly<Record<string, unknown>>;

/**
 * What holds for a field beside these rules: the value that stands in for an empty or unknown one, or a function that
 * reads the field itself. When it throws, a list leaves out the item, and elsewhere the reply is refused.
 */
type Special<T> = ((given: unknown, beside: Fields) => T) | SpecialValue<NonNullable<T>>;
type SpecialValue<T> = T extends readonly (infer Item)[]
  ? Specials<Item>
  : T extends string | number | boolean
    ? T
    : Specials<T>;
export type Specials<T> = T extends object ? { readonly [Field in keyof T]?: Special<T[Field]> } : never;

interface Rules {
  /** Texts come without the white space around them. */
  readonly trims: boolean;
}

function readText({ maxLength, optional }: SchemaNode, given: unknown, special: unknown, { trims }: Rules) {
  const text = trims && typeof given === "string" ? given.trim() : given;
  return cutText(text, maxLength ?? Number.POSITIVE_INFINITY) || special || (optional ? undefined : "");
}

function readList(node: SchemaNode, given: unknown, special: unknown, rules: Rules): unknown[] | undefined {
  const { itemSchema, maxLength, optional } = node;
  if (!Array.isArray(given) || !itemSchema) return optional ? undefined : [];
  return given.slice(0, maxLength).flatMap((item) => {
    try {
      const read = readValue(itemSchema, item, special, {}, rules);
      return read === undefined || read === "" ? [] : [read];
    } catch {
      return [];
    }
  });
}

function readFields(node: SchemaNode, given: unknown, special: unknown, rules: Rules) {
  if (node.optional && !isRecord(given)) return undefined;
  const [fields, specials] = [asRecord(given), asRecord(special)];
  return Object.fromEntries(
    Object.entries(node.shape ?? {})
      .map(([name, field]) => [name, readValue(field, fields[name], specials[name], fields, rules)])
      .filter(([, value]) => value !== undefined),
  );
}

function readValue(
  node: SchemaNode,
  given: unknown,
  special: unknown,
  beside: Fields,
  rules: Rules,
): unknown {
  if (typeof special === "function") return special(given, beside);
  switch (node.kind) {
    case "string":
      return readText(node, given, special, rules);
    case "number":
      return typeof given === "number" && Number.isFinite(given)
        ? clampNumber(given)
        : (special ?? (node.optional ? undefined : 0));
    case "boolean":
      return given === true || (special ?? (node.optional ? undefined : false));
    case "array":
      return readList(node, given, special, rules);
    case "object":
      return readFields(node, given, special, rules);
    default: {
      if (validate(node, given).ok) return given;
      if (special !== undefined || node.optional) return special;
      throw new Error("The daemon's reply could not be read.");
    }
  }
}

const resultOf = (channel: Channel): SchemaNode => {
  const [namespace = "", method = ""] = channel.split(".");
  return getMethod(namespace, method)?.result as SchemaNode;
};

/** A part of a reply, or a record of another origin that the window gets among them. */
export const readShape = <T>(shape: SchemaNode<T>, given: unknown, specials?: Specials<T>): T =>
  readValue(shape, given, specials, {}, { trims: false }) as T;

export const readReply = <C extends Channel>(
  channel: C,
  reply: Unread<Result<C>>,
  specials?: Specials<Result<C>>,
): Result<C> => readValue(resultOf(channel), reply, specials, {}, { trims: false }) as Result<C>;

/** As `readReply`, for names and descriptions: texts also lose the white space around them. */
export const readTrimmedReply = <C extends Channel>(
  channel: C,
  reply: Unread<Result<C>>,
  specials?: Specials<Result<C>>,
): Result<C> => readValue(resultOf(channel), reply, specials, {}, { trims: true }) as Result<C>;

/** The fields that the schema names, without those that hold nothing. */
function pickNamed({ shape, itemSchema }: SchemaNode, value: unknown): unknown {
  if (shape && isRecord(value))
    return Object.fromEntries(
      Object.entries(shape)
        .filter(([name]) => Object.hasOwn(value, name) && value[name] !== undefined && value[name] !== null)
        .map(([name, field]) => [name, pickNamed(field, value[name])]),
    );
  if (itemSchema && Array.isArray(value)) return value.map((item) => pickNamed(itemSchema, item));
  return value;
}

/**
 * For what the user decides upon, such as an action with its arguments: nothing is shortened, and nothing stands in
 * for anything else. What doesn't fit the schema is undefined as a whole.
 */
export function readExactly<T>(schema: SchemaNode<T>, value: unknown): T | undefined {
  const checked = validate(schema, pickNamed(schema, value));
  return checked.ok ? checked.value : undefined;
}

export const readExactReply = <C extends Channel>(
  channel: C,
  reply: Unread<Result<C>>,
): Result<C> | undefined => readExactly(resultOf(channel), reply) as Result<C> | undefined;
