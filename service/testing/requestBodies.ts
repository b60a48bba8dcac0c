/** For tests that try every endpoint: requests that fit the contracts' schemas, so that a new endpoint is tried by itself. */
import { z } from "zod";
import type { Contract, Endpoint } from "#common/api/contract.ts";

const CONTRACTS = import.meta.glob<Record<string, unknown>>("../../common/api/**/*.ts", { eager: true });

export type Schema = z.core.JSONSchema.BaseSchema;

interface Fields {
  /** A text for the field of this name. */
  write(name: string, schema: Schema): unknown;
  /** Whether a field that may be left out is filled too. */
  isWanted?(name: string): boolean;
}

/** Every endpoint with what it reads, from the body or else from the query. */
export const listEndpoints = () =>
  Object.values(CONTRACTS)
    .flatMap((module) => Object.values(module))
    .filter(
      (value): value is Contract => typeof value === "object" && value !== null && !Array.isArray(value),
    )
    .flatMap((contract) => Object.entries(contract))
    .filter(([key]) => /^[A-Z]+ \//.test(key))
    .map(([key, { access, body, query }]: [string, Endpoint]) => {
      const [method = "", path = ""] = key.split(" ");
      const read = body ?? query;
      const schema: Schema = read
        ? z.toJSONSchema(read, { io: "input", unrepresentable: "any", reused: "inline" })
        : {};
      return { method, path, access, schema, isBody: Boolean(body) };
    });

/** What fits the schema. */
export function fill(schema: Schema, fields: Fields, name = "", depth = 0): unknown {
  const ways = (schema.anyOf ?? schema.oneOf ?? schema.allOf) as Schema[] | undefined;
  if (schema.const !== undefined) return schema.const;
  if (schema.enum) return schema.enum[0];
  if (ways) return fill(ways.find(({ type }) => type !== "null") ?? {}, fields, name, depth + 1);
  if (depth > 8) return undefined;
  if (schema.type === "object")
    return Object.fromEntries(
      Object.entries(schema.properties ?? {})
        .filter(([key]) => schema.required?.includes(key) || (fields.isWanted?.(key) ?? true))
        .map(([key, part]) => [key, fill(part as Schema, fields, key, depth + 1)]),
    );
  if (schema.type === "array") return [fill((schema.items ?? {}) as Schema, fields, name, depth + 1)];
  if (schema.type === "number" || schema.type === "integer") return Math.max(1, schema.minimum ?? 1);
  if (schema.type === "boolean") return true;
  if (schema.format === "email") return "stranger@example.org";
  if (schema.format === "date-time") return "2027-01-01T00:00:00Z";
  return fields.write(name, schema);
}
