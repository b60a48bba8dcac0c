/** What answers can draw on besides conversations and memories: added sources, connectors and capture tools. */
import { z } from "zod";
import { type Contract, emptyReply, rawReply, reply } from "./contract.ts";

export interface SourceRecord {
  id: string;
  title: string | null;
  source_url: string | null;
  type: string;
  status: string;
  scope: string;
  /** Null for one that all conversations draw on. */
  project_title?: string | null;
  content_size: number;
  device_name?: string | null;
  device?: string | null;
  requested_permission?: string | null;
  permission?: string | null;
  parser_version?: string | null;
  privacy_mode?: string | null;
  ingested_at: string | null;
  error_message: string | null;
}

export interface ConnectedConnector {
  kind: string;
  display_name?: string;
  status?: string;
  connected_at?: string;
  last_sync_at?: string;
  device_name?: string;
  device?: string;
  requested_permission?: string;
  parser_version?: string;
  privacy_mode?: string;
  error?: string;
  error_message?: string;
}

export interface ConnectorCatalogEntry {
  kind: string;
  display_name?: string;
  status: "ready" | "degraded" | "unavailable" | "revoked";
  can_connect: boolean;
  requested_permission?: string;
  permission?: string;
  parser_version?: string;
  unavailable_reason?: string;
}

export interface CaptureTool {
  id: string;
  name: string;
  vendor: string;
  runtime?: { state?: string; observed?: boolean; reason?: string; lastEventAt?: string };
  capture?: { mechanisms?: string[]; limitations?: string[] };
  permissions?: string[];
  deviceId?: string;
}

export const sourcesApi = {
  "GET /v1/sources": { access: "account", reply: reply<{ sources: SourceRecord[] }>() },
  "POST /v1/sources": {
    access: "account",
    maxBodyBytes: 45 * 1_024 * 1_024,
    fileIn: "pdf",
    body: z.object({
      type: z.enum(["web", "youtube", "pdf", "text", "doc"]),
      url: z.string().trim().max(2_000).optional(),
      content: z.string().max(300_000).optional(),
      /** A PDF in base64, in place of its address. Its text is stored, and the file is not. */
      pdf: z.string().optional(),
      title: z.string().trim().max(300).optional(),
      scope: z.enum(["user", "conversation", "project"]).default("user"),
      /** Without it, a project's source belongs to the active one. */
      project_id: z.string().max(64).optional(),
    }),
    reply: reply<{ source: SourceRecord }>(),
  },
  "POST /v1/sources/:id/reingest": { access: "account", isIdempotent: true, reply: emptyReply },
  "GET /v1/sources/:id/content": { access: "account", reply: rawReply },
  "DELETE /v1/sources/:id": { access: "account", reply: emptyReply },

  "GET /v1/connectors": {
    access: "account",
    reply: reply<{ connected: ConnectedConnector[]; catalog: ConnectorCatalogEntry[] }>(),
  },
  "POST /v1/connectors/:kind/auth/start": { access: "account", reply: reply<{ url: string }>() },
  "DELETE /v1/connectors/:kind": { access: "account", reply: emptyReply },
  "GET /v1/capture/sources": { access: "account", reply: reply<{ sources: CaptureTool[] }>() },
  /** What a computer's hooks hand over to its own history. Replaces what the same computer has said before. */
  "PUT /v1/capture/sources": {
    access: "account",
    body: z.object({
      device: z.string().trim().min(1).max(80),
      tools: z
        .array(
          z.object({
            id: z.string().max(64),
            state: z.enum(["healthy", "paused"]),
            last_event_at: z.iso.datetime().optional(),
          }),
        )
        .max(20),
    }),
    reply: emptyReply,
  },
} satisfies Contract;
