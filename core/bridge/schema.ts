/**
 * The shapes of everything that crosses the bridge. One small, closed language: each node checks a value with
 * fixed messages and carries the TypeScript type of what it accepts, so that callers and providers never
 * write a payload's type by hand.
 */

export interface ValidationIssue {
  /**
   * Starts at `$` for the payload and grows by `.name` and `[index]`: the title of the second item
   * in a list `tabs` is `$.tabs[1].title`.
   */
  readonly path: string;
  readonly message: string;
}

/**
 * A failure carries the issues of the whole tree, not just the first.
 */
export type ValidationResult<T = unknown> =
  { readonly ok: true; readonly value: T } | { readonly ok: false; readonly errors: ValidationIssue[] };

export type NodeKind = "string" | "number" | "boolean" | "literal" | "array" | "object" | "jsonObject";

export interface SchemaNode<T = unknown, Optional extends boolean = boolean> {
  readonly kind: NodeKind;
  /**
   * Read by `validateNode` and by the enclosing object node. A node's own `check` does not look at
   * it, so `check` called directly refuses `undefined` even on an optional node.
   */
  readonly optional: Optional;
  readonly shape?: Shape;
  readonly itemSchema?: SchemaNode;
  readonly values?: readonly unknown[];
  /** Of a text or list. */
  readonly maxLength?: number | undefined;
  /**
   * Reports by pushing onto the shared `errors`; nothing pushed means accepted.
   */
  check(value: unknown, path: string, errors: ValidationIssue[]): void;
  /** Holds the type only; no node has this field. */
  readonly accepts?: T;
}

export type Shape = { readonly [field: string]: SchemaNode };

/** The type that a node accepts. */
export type Infer<N> = N extends SchemaNode<infer T> ? T : never;

/**
 * Only a node whose flag has the literal type `true` counts. One typed with plain `boolean` is
 * treated as required.
 */
type OptionalFields<S extends Shape> = {
  [F in keyof S]: S[F] extends SchemaNode<unknown, true> ? F : never;
}[keyof S];
/** The conditional makes editors and error messages show the fields instead of the type's name. */
export type InferShape<S extends Shape> = {
  /**
   * Shapes are inferred as readonly; `-readonly` keeps that from spreading to the payload type.
   */
  -readonly [F in Exclude<keyof S, OptionalFields<S>>]: Infer<S[F]>;
} & { -readonly [F in OptionalFields<S>]?: Infer<S[F]> } extends infer Fields
  ? { [F in keyof Fields]: Fields[F] }
  : never;

interface Options {
  readonly optional?: boolean;
}
interface LengthOptions extends Options {
  readonly minLength?: number;
  readonly maxLength?: number;
}
/**
 * Works because the builders take `const` type parameters, which keep `{ optional: true }` from
 * widening to `boolean`. Without options the result is `false`.
 */
type IsOptional<O> = O extends { readonly optional: true } ? true : false;

function node<T, O extends boolean>(
  kind: NodeKind,
  optional: boolean | undefined,
  check: SchemaNode["check"],
  attributes: Partial<Pick<SchemaNode, "shape" | "itemSchema" | "values" | "maxLength">> = {},
): SchemaNode<T, O> {
  // The cast to `O` is not checked by the compiler, so a builder must pass on the same option that
  // its return type is computed from. Only the node itself is frozen, not the shape it refers to.
  return Object.freeze({ kind, optional: (optional === true) as O, check, ...attributes });
}

/**
 * Splits `null` and lists off from "object", so that comparing with "object" is enough to refuse
 * both. A Date or a Map still counts as an object.
 */
export function typeOf(value: unknown): string {
  if (value === null) return "null";
  return Array.isArray(value) ? "array" : typeof value;
}

const wrongType = (expected: string, value: unknown, path: string): ValidationIssue => ({
  path,
  message: `expected ${expected}, got ${typeOf(value)}`,
});

/**
 * Both bounds are inclusive. Only `maxLength` is also put on the node, so code that reads the tree
 * can't see `minLength`.
 */
export function string<const O extends LengthOptions>(options?: O): SchemaNode<string, IsOptional<O>> {
  const { optional, minLength, maxLength } = options ?? {};
  return node(
    "string",
    optional,
    (value, path, errors) => {
      if (typeof value !== "string") {
        errors.push(wrongType("string", value, path));
        return;
      }
      if (minLength !== undefined && value.length < minLength)
        errors.push({ path, message: `expected string with length >= ${minLength}` });
      if (maxLength !== undefined && value.length > maxLength)
        errors.push({ path, message: `expected string with length <= ${maxLength}` });
    },
    { maxLength },
  );
}

/** Shorthand for the commonest node: a text of `min` to `max` UTF-16 code units. */
export const text = (minLength = 0, maxLength?: number): SchemaNode<string, false> =>
  string({ minLength, maxLength });

export function number<const O extends Options>(options?: O): SchemaNode<number, IsOptional<O>> {
  return node("number", options?.optional, (value, path, errors) => {
    // `typeof` calls NaN a number, hence the second test. Infinity, fractions and negative numbers
    // pass; a provider that needs a range has to check it.
    if (typeof value !== "number" || Number.isNaN(value)) errors.push(wrongType("number", value, path));
  });
}

export function boolean<const O extends Options>(options?: O): SchemaNode<boolean, IsOptional<O>> {
  return node("boolean", options?.optional, (value, path, errors) => {
    if (typeof value !== "boolean") errors.push(wrongType("boolean", value, path));
  });
}

/** What a message shows of a refused value. */
function shown(value: unknown): string {
  // Stringifying throws for a cycle or a BigInt, and gives `undefined` for `undefined` or a
  // function. In both cases the type's name is shown instead.
  try {
    return JSON.stringify(value) ?? typeOf(value);
  } catch {
    return typeOf(value);
  }
}

export function literal<const V extends readonly string[]>(...values: V): SchemaNode<V[number], false>;
export function literal<const V extends readonly string[], const O extends Options>(
  ...args: [...V, O]
): SchemaNode<V[number], IsOptional<O>>;
export function literal(...args: unknown[]): SchemaNode {
  const last = args.at(-1);
  // The values are strings, so an object in last place can only be the options. `pop` must come
  // before the freeze below: `literal("a", "b", { optional: true })` leaves `["a", "b"]` as the
  // values.
  const options = typeOf(last) === "object" ? (args.pop() as Options) : {};
  const values = Object.freeze(args);
  return node(
    "literal",
    options.optional,
    (value, path, errors) => {
      if (!values.includes(value))
        errors.push({ path, message: `expected one of ${JSON.stringify(values)}, got ${shown(value)}` });
    },
    { values },
  );
}

export function array<N extends SchemaNode, const O extends LengthOptions>(
  itemSchema: N,
  options?: O,
): SchemaNode<Infer<N>[], IsOptional<O>> {
  const { optional, minLength, maxLength } = options ?? {};
  return node(
    "array",
    optional,
    (value, path, errors) => {
      // The length is settled before any item is looked at, so an overlong list yields one issue
      // and its items are not walked. The loop goes by index because `forEach` would skip holes;
      // here a hole is checked as `undefined`.
      if (!Array.isArray(value)) errors.push(wrongType("array", value, path));
      else if (minLength !== undefined && value.length < minLength)
        errors.push({ path, message: `expected array with length >= ${minLength}` });
      else if (maxLength !== undefined && value.length > maxLength)
        errors.push({ path, message: `expected array with length <= ${maxLength}` });
      else
        for (let index = 0; index < value.length; index++)
          validateNode(itemSchema, value[index], `${path}[${index}]`, errors);
    },
    { itemSchema, maxLength },
  );
}

export function object<const S extends Shape, const O extends Options>(
  shape: S,
  options?: O,
): SchemaNode<InferShape<S>, IsOptional<O>> {
  const fields = Object.entries(shape);
  return node(
    "object",
    options?.optional,
    (value, path, errors) => {
      if (typeOf(value) !== "object") {
        errors.push(wrongType("object", value, path));
        return;
      }
      const record = value as Record<string, unknown>;
      for (const [name, field] of fields) {
        // Own fields only, or an inherited name such as `toString` would count as present. A
        // required field that is there but `undefined` goes to its node and is reported as a wrong
        // type, not as missing.
        if (Object.hasOwn(record, name)) validateNode(field, record[name], `${path}.${name}`, errors);
        else if (!field.optional) errors.push({ path: `${path}.${name}`, message: "missing required field" });
      }
      // Objects are closed: a field that the shape doesn't name is an issue. `hasOwn` matters here
      // too, since `constructor in shape` would be true for every plain shape.
      for (const name of Object.keys(record))
        if (!Object.hasOwn(shape, name))
          errors.push({ path: `${path}.${name}`, message: "unexpected field" });
    },
    { shape },
  );
}

const DEFAULT_JSON_LENGTH = 65_536;

export function jsonObject<const O extends Options & { readonly maxBytes?: number }>(
  options?: O,
): SchemaNode<Record<string, unknown>, IsOptional<O>> {
  // Compared with the length of the JSON text in UTF-16 code units: `{ a: 1 }` becomes `{"a":1}`
  // and counts 7.
  const bound = options?.maxBytes ?? DEFAULT_JSON_LENGTH;
  const fits = (value: unknown) => {
    try {
      // A `toJSON` that returns `undefined` leaves no text to measure; infinity then fails the
      // comparison. A value that can't be stringified is refused with the same message as one that
      // is too long.
      return (JSON.stringify(value)?.length ?? Number.POSITIVE_INFINITY) <= bound;
    } catch {
      return false;
    }
  };
  // What the object holds is not checked beyond its size, so whoever receives it must treat its
  // fields as unknown.
  return node("jsonObject", options?.optional, (value, path, errors) => {
    if (typeOf(value) !== "object") errors.push(wrongType("object", value, path));
    else if (!fits(value))
      errors.push({ path, message: `expected JSON object of at most ${bound} characters` });
  });
}

/** The same node, accepting an absent value too. */
export function optional<T>(schema: SchemaNode<T>): SchemaNode<T, true> {
  // A copy that shares the `check` function; the node passed in stays required. Absent means
  // `undefined`: `null` still goes to `check`.
  return Object.freeze({ ...schema, optional: true as const });
}

export function validateNode(
  schema: SchemaNode,
  value: unknown,
  path: string,
  errors: ValidationIssue[],
): void {
  // Nested nodes have to be run through here rather than through `check`, or their optional flag
  // would be ignored.
  if (value === undefined && schema.optional) return;
  schema.check(value, path, errors);
}

/** Checks a payload. A null schema means that the method takes none: only an absent value passes. */
export function validate<T>(schema: SchemaNode<T> | null, value: unknown): ValidationResult<T> {
  const errors: ValidationIssue[] = [];
  if (schema === null) {
    if (value !== undefined) errors.push({ path: "$", message: "expected no payload" });
  } else validateNode(schema, value, "$", errors);
  // The cast rests on the empty list alone. The value is handed on as it came, not copied, so a
  // later change to it is not checked.
  return errors.length === 0 ? { ok: true, value: value as T } : { ok: false, errors };
}

/** Calls `visit` for every named field of a tree, a field before what it holds. */
export function walkFields(
  schema: SchemaNode | null | undefined,
  visit: (name: string, field: SchemaNode) => void,
): void {
  // List items have no name of their own, so only their fields are visited: `{ tabs:
  // array(object({ url })) }` gives `tabs`, then `url`. `visit` gets no path, so a name used at
  // two levels comes twice.
  for (const [name, field] of Object.entries(schema?.shape ?? {})) {
    visit(name, field);
    walkFields(field, visit);
  }
  if (schema?.itemSchema) walkFields(schema.itemSchema, visit);
}
