/** Names the settings that can't do what their operator expects. The service runs without them, and nothing else would tell. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { VENDOR_IDS } from "#common/vendors.ts";
import { KEYS_BUDGET, readKeysBudget } from "./services/budgets/operatorsKeys.ts";

const VENDORS = VENDOR_IDS.map((id) => id.toUpperCase());
/**
 * `canParse` comes first because `new URL` throws on what it can't read. The protocol is tested
 * too: "localhost:11434" parses, but with "localhost:" as its protocol, and so is no web address.
 */
const isWebAddress = (text: string) => URL.canParse(text) && /^https?:$/.test(new URL(text).protocol);
/**
 * Whatever the parser drops or rewrites makes the two sides differ: "nas.lan/files" and
 * "nas.lan:80" both come back as "nas.lan" and are refused, while "NAS.lan:9000" passes.
 */
const isHost = (text: string) =>
  URL.canParse(`http://${text}`) && new URL(`http://${text}`).host === text.toLowerCase();

/**
 * Gives the first fault alone, so the check for an unknown vendor stands before those that take
 * the vendor as known.
 */
function findFault(name: string, value: string, env: NodeJS.ProcessEnv): string | undefined {
  const [, kind, vendor = ""] = /^CORVANE_VENDOR_(KEY|URL)_(.*)$/.exec(name) ?? [];
  if (kind && !VENDORS.includes(vendor))
    return `${name} has no effect: there is no such vendor. Known are ${VENDORS.join(", ")}.`;
  if (kind === "KEY" && vendor === "AZURE")
    return `${name} has no effect: Azure's keys can't be shared by all accounts.`;
  if (kind === "URL" && !isWebAddress(value))
    return `${name} must be an address like "http://127.0.0.1:11434". Until then its models can't be reached.`;

  const [, provider, half] = /^(CORVANE_(?:GOOGLE|GITHUB)_CLIENT)_(ID|SECRET)$/.exec(name) ?? [];
  const otherHalf = `${provider}_${half === "ID" ? "SECRET" : "ID"}`;
  // `provider` is tested first: for any other setting the name of the other half is made of
  // undefined parts. An empty other half counts as none.
  if (provider && !env[otherHalf]) return `${name} has no effect without ${otherHalf}.`;

  const addresses = value.split(/[\s,]+/).filter(Boolean);
  if (/^CORVANE_(?:ADMINS|OPERATORS)$/.test(name) && !addresses.every((address) => address.includes("@")))
    return `${name} must hold email addresses, with commas between.`;
  // Compared with an address's host, letter by letter.
  if (name === "CORVANE_INNER_HOSTS" && addresses.some((host) => !isHost(host)))
    return `${name} must hold hosts as they stand in an address, such as "nas.lan:9000", with commas between.`;
  if (name === "CORVANE_NAME_MODEL" && !existsSync(join(value, "config.json")))
    return `${name} has no effect: there is no config.json in ${value}.`;
  if (name === KEYS_BUDGET && readKeysBudget(value) === undefined)
    return `${name} must be an amount in dollars, such as "20", or "none". Until then the usual limit holds.`;
  return undefined;
}

/**
 * Empty settings are skipped as if unset, and the empty list lets `flatMap` drop settings without
 * a fault.
 */
export const findSettingFaults = (env: NodeJS.ProcessEnv): string[] =>
  Object.entries(env).flatMap(([name, value]) => (value && findFault(name, value, env)) || []);
