/** The library of reusable texts and its marketplace. What goes in and what comes back is held to the same rules. */

import { asRecord, capList, dateText, looseNumber, oneOf, trimText } from "#common/normalise.ts";
import { ARTIFACT_KINDS, ARTIFACT_WEB_USES } from "#common/vocabulary.ts";
import { invalidRequest } from "#node/errors.ts";
import type { Payload, Result } from "../bridge/contract.ts";
import type { Provider } from "../bridge/providers.ts";
import { createDriftwellIpcClient, type IpcClient } from "./driftwellIpcClient.ts";

type Summary = Result<"artifacts.get">["artifact"];
type MarketplaceItem = Result<"artifacts.browseMarketplace">["items"][number];
type Identity = Payload<"artifacts.get">;

const SLUG = /^[a-z0-9]+(?:[-:][a-z0-9]+)*$/;
const VERSION = /^[0-9]+\.[0-9]+\.[0-9]+(?:-[a-z0-9.-]+)?$/;
const CONTENT_MAX = 100_000;
const TAGS_MAX = 20;

function matching(value: unknown, max: number, pattern: RegExp, message: string): string {
  const text = trimText(value, max);
  if (!pattern.test(text)) throw invalidRequest(message);
  return text;
}

const identityOf = ({ slug, version }: { slug?: unknown; version?: unknown }) => ({
  slug: matching(slug, 120, SLUG, "Artifact slug is invalid."),
  version: matching(version, 32, VERSION, "Artifact version is invalid."),
});

function kindOf(value: unknown): Summary["kind"] {
  const kind = oneOf(value, ARTIFACT_KINDS, undefined);
  if (!kind) throw invalidRequest("Artifact kind is invalid.");
  return kind;
}

const filterOf = (value: unknown) => (value === "all" ? value : kindOf(value));

function requiredText(value: unknown, max: number): string {
  const text = trimText(value, max);
  if (text === "") throw invalidRequest("Required artifact text is missing.");
  return text;
}

/** A document is passed on as it was written: what is cut or trimmed would be lost with the next save. */
function contentOf(value: unknown): string {
  const text = typeof value === "string" ? value : "";
  if (text.length > CONTENT_MAX) throw invalidRequest("Artifact content is too long.");
  return text;
}

const tagsOf = (value: unknown): string[] => {
  const tags = capList(value, Number.POSITIVE_INFINITY, (tag) => trimText(tag, 64) || undefined);
  return [...new Set(tags)].slice(0, TAGS_MAX);
};

const pageOf = (value: unknown) => Math.trunc(looseNumber(value, 1, 1_000));

const statusOf = (value: unknown) => (value === "draft" ? "draft" : "published");

const fieldsOf = (artifact: Record<string, unknown>) => ({
  ...identityOf(artifact),
  kind: kindOf(artifact.kind),
  name: requiredText(artifact.name, 160),
  description: trimText(artifact.description, 1_000),
  tags: tagsOf(artifact.tags),
});

function summaryOf(value: unknown): Summary {
  const artifact = asRecord(value);
  const updatedAt = dateText(artifact.updatedAt);
  return {
    ...fieldsOf(artifact),
    source: trimText(artifact.source, 40) || "user",
    status: statusOf(artifact.status),
    owned: artifact.owned === true,
    builtin: artifact.builtin === true,
    ...(artifact.synced === true && { synced: true }),
    ...(updatedAt && { updatedAt }),
  };
}

function itemOf(value: unknown): MarketplaceItem {
  const item = asRecord(value);
  return {
    ...fieldsOf(item),
    source: trimText(item.source, 40) || "community",
    verified: item.verified === true,
    installable: item.installable === true,
    rating: looseNumber(item.rating, 0, 5),
    installs: Math.trunc(looseNumber(item.installs, 0, 1_000_000_000)),
  };
}

/** In a list, one bad entry must not hide the others. */
const orNothing =
  <T>(read: (value: unknown) => T) =>
  (value: unknown): T | undefined => {
    try {
      return read(value);
    } catch {
      return undefined;
    }
  };

function needSummary(value: unknown): Summary {
  const artifact = orNothing(summaryOf)(value);
  if (!artifact) throw new Error("Artifact response was invalid.");
  return artifact;
}

function mutationOf(payload: Payload<"artifacts.create">) {
  const content = contentOf(payload.content);
  if (content.trim() === "") throw invalidRequest("Required artifact text is missing.");
  const { revision } = payload;
  return { ...fieldsOf(payload), content, status: statusOf(payload.status), ...(revision && { revision }) };
}

export function createArtifactLibraryProvider(
  client: IpcClient = createDriftwellIpcClient({ timeoutMs: 15_000 }),
): Provider<"artifacts"> {
  const request = async (command: string, identity: Identity) =>
    client.request(command, identityOf(identity));

  return {
    async list({ kind, query, limit }) {
      const { artifacts, total, ...reply } = await client.request("LIST_ARTIFACTS", {
        kind: filterOf(kind),
        query: trimText(query, 200),
        limit: Math.trunc(looseNumber(limit, 1, 200, 100)),
      });
      const account = oneOf(reply.account, ["current", "copy"] as const, undefined);
      return {
        ...(account && { account }),
        artifacts: capList(artifacts, 200, orNothing(summaryOf)),
        total: Math.trunc(looseNumber(total, 0, 1_000_000)),
      };
    },
    async get(identity) {
      const { artifact, content, ...reply } = await request("GET_ARTIFACT", identity);
      const instructions = trimText(reply.instructions, CONTENT_MAX);
      const webUse = oneOf(reply.webUse, ARTIFACT_WEB_USES, undefined);
      const revision = trimText(reply.revision, 100);
      return {
        artifact: needSummary(artifact),
        content: contentOf(content),
        ...(instructions && { instructions }),
        ...(webUse && { webUse }),
        ...(revision && { revision }),
      };
    },
    async create(payload) {
      const { artifact, synced } = await client.request("CREATE_ARTIFACT", mutationOf(payload));
      // It was stored, so an answer that cannot be read is no failure; the window then reads the list.
      return { artifact: (orNothing(summaryOf)(artifact) ?? null) as Summary, synced: synced === true };
    },
    async update(payload) {
      const { artifact, synced } = await client.request("UPDATE_ARTIFACT", mutationOf(payload));
      return { artifact: needSummary(artifact), synced: synced === true };
    },
    async remove(identity) {
      const { deleted, synced } = await request("DELETE_ARTIFACT", identity);
      return { deleted: deleted === true, synced: synced === true };
    },
    async revoke(identity) {
      const { revoked, synced } = await request("REVOKE_ARTIFACT", identity);
      return { revoked: revoked === true, synced: synced === true };
    },
    async browseMarketplace({ kind, query, page }) {
      const reply = await client.request("LIST_MARKETPLACE", {
        kind: filterOf(kind),
        query: trimText(query, 200),
        page: pageOf(page),
      });
      return { items: capList(reply.items, 100, orNothing(itemOf)), page: pageOf(reply.page) };
    },
    async install(identity) {
      const reply = await request("INSTALL_MARKETPLACE_ARTIFACT", identity);
      return { installed: reply.installed === true, ...identityOf(reply), kind: kindOf(reply.kind) };
    },
  };
}
