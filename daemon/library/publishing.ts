/** Signs a document with a key of the account, and submits it to the marketplace. */
import { parseDocument } from "yaml";
import {
  countAliases,
  printYaml,
  setYamlValues,
  toYamlDocument,
  YAML_READING,
} from "#common/dwp/changeYaml.ts";
import { isRecord } from "#common/normalise.ts";
import { refuseCommand } from "#node/commands.ts";
import type { Ask } from "../services/accountApi.ts";

const MAX_ALIASES = 20;

function readDocument(yaml: string) {
  const document = parseDocument(yaml, YAML_READING);
  const [problem] = document.errors;
  if (problem || countAliases(document) > MAX_ALIASES)
    throw refuseCommand(
      "DOCUMENT_INVALID",
      `The YAML cannot be read: ${problem?.message ?? "too many aliases"}.`,
    );
  const content: unknown = document.toJS({ maxAliasCount: -1 });
  if (!isRecord(content)) throw refuseCommand("DOCUMENT_INVALID", "The document must be a YAML mapping.");
  return { content, document: countAliases(document) > 0 ? toYamlDocument(content) : document };
}

/** Only a public key that the account has registered counts, so each signature gets a key of its own and none is kept. */
export async function publishDocument(ask: Ask, yaml: string) {
  const { content, document } = readDocument(yaml);
  const { private_key_base64 } = await ask("POST /v1/pseudonymize/keys/generate", {
    body: { confirmed: true },
  });
  const signed = await ask("POST /v1/pseudonymize/packs/sign-manifest", {
    body: { manifest: content, private_key_base64 },
  });
  if ("error" in signed) throw refuseCommand("DOCUMENT_INVALID", signed.error);
  setYamlValues(document, [
    [isRecord(content.meta) ? ["meta", "signature"] : ["signature"], signed.signature],
  ]);
  const { slug, signature_valid } = await ask("POST /v1/marketplace/publish", {
    body: { yaml_text: printYaml(document) },
  });
  return { slug, signed: signature_valid };
}
