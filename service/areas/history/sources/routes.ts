/** Added sources, and the tools whose conversations the account's computers capture. No connector is set up here. */
import type { InputOf } from "#common/api/contract.ts";
import { type CaptureTool, type ConnectorCatalogEntry, sourcesApi } from "#common/api/sources.ts";
import { toolLabel } from "#common/toolNames.ts";
import { PdfError } from "#node/documents/pdfText.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { readFile } from "../../../bodies.ts";
import { badRequest, notFound, refuse } from "../../../errors.ts";
import { defineRoutes } from "../../../routes.ts";
import { createSessions } from "../../../services/auth/sessions.ts";
import { createProjects } from "../../../services/projects.ts";
import { createRateLimits } from "../../../services/rateLimits.ts";
import { createRecords } from "../../../services/records.ts";
import { createSourceReader } from "../../../services/sources/reader.ts";
import { createSources } from "../../../services/sources/sources.ts";

const NO_CONNECTION = "This service has no connection to that provider.";

const CONNECTOR_CATALOG = Object.entries({
  gmail: "Gmail",
  gdrive: "Google Drive",
  gcalendar: "Google Calendar",
  outlook: "Outlook",
  office: "Microsoft Office",
}).map(
  ([kind, display_name]): ConnectorCatalogEntry => ({
    kind,
    display_name,
    status: "unavailable",
    can_connect: false,
    unavailable_reason: NO_CONNECTION,
  }),
);

const CAPTURE = "capture-report";
type CaptureReport = InputOf<(typeof sourcesApi)["PUT /v1/capture/sources"], "body">;

const toCaptureTools = ({ device, tools }: CaptureReport): CaptureTool[] =>
  tools.map(({ id, state, last_event_at: lastEventAt }) => ({
    id,
    name: toolLabel(id),
    vendor: "Developer tool",
    runtime: { state, observed: true, ...(lastEventAt && { reason: "capture_hook", lastEventAt }) },
    capture: { mechanisms: ["hook"], limitations: ["Its conversations stay in that computer's history."] },
    permissions: ["read conversations"],
    deviceId: device,
  }));

function requireOrigin({ type, url = "", content = "" }: { type: string; url?: string; content?: string }) {
  if (type === "text" || type === "doc") {
    if (content.trim() === "") throw badRequest("Paste the text of the source.");
    return { text: content };
  }
  if (!/^https?:\/\//i.test(url) || !URL.canParse(url))
    throw badRequest("Enter an address that begins with https:// or http://.");
  return { url };
}

export default defineRoutes(sourcesApi, ({ use }) => {
  const [sources, projects, limits] = [use(createSources), use(createProjects), use(createRateLimits)];
  const [reader, records, sessions] = [use(createSourceReader), use(createRecords), use(createSessions)];
  const limitReadings = (accountId: string) => limits.take(`source readings ${accountId}`, 120, 60);

  function requireProjectOf(accountId: string, scope: string, projectId: string | undefined): string | null {
    if (scope === "conversation")
      throw badRequest(
        "A source can't belong to one conversation here. Attach the text in that chat instead.",
      );
    if (scope === "user") return null;
    if (projectId) return projects.admit(accountId, projectId, "read").id;
    const project = projects.findActive(accountId);
    if (!project) throw badRequest("Choose a project first: a project's source belongs to the active one.");
    return project.id;
  }

  const readPdf = (accountId: string, bytes: ArrayBuffer): Promise<string> =>
    reader.readPdf(accountId, bytes).catch((failure: unknown) => {
      throw failure instanceof PdfError ? badRequest(failure.message) : failure;
    });

  return {
    "GET /v1/sources": ({ account }) => ({ sources: sources.list(account.id) }),
    "POST /v1/sources": async ({ account, body, c }) => {
      const projectId = requireProjectOf(account.id, body.scope, body.project_id);
      const pdf = body.type === "pdf" ? body.pdf : undefined;
      const origin = pdf ? undefined : requireOrigin(body);
      if (pdf || (origin && "url" in origin)) limitReadings(account.id);
      const from = origin ?? { text: await readPdf(account.id, readFile(c, pdf ?? "")) };
      return { source: sources.add(account.id, { type: body.type, title: body.title, projectId, from }) };
    },
    "POST /v1/sources/:id/reingest": ({ account, params }) => {
      limitReadings(account.id);
      sources.readAgain(account.id, params.id);
      return {};
    },
    "GET /v1/sources/:id/content": ({ account, params, c }) => c.text(sources.getText(account.id, params.id)),
    "DELETE /v1/sources/:id": ({ account, params }) => {
      sources.remove(account.id, params.id);
      return {};
    },

    "GET /v1/connectors": () => ({ connected: [], catalog: CONNECTOR_CATALOG }),
    "POST /v1/connectors/:kind/auth/start": ({ params }) => {
      if (!CONNECTOR_CATALOG.some(({ kind }) => kind === params.kind)) throw notFound();
      throw refuse(409, "connector_unavailable", NO_CONNECTION);
    },
    "DELETE /v1/connectors/:kind": () => {
      throw notFound("That service is not connected.");
    },
    "GET /v1/capture/sources": ({ account }) => ({
      sources: records.list<CaptureReport>(account.id, CAPTURE).flatMap(toCaptureTools),
    }),
    "PUT /v1/capture/sources": ({ account, session, body }) => {
      sessions.nameDesktop(session.id, body.device);
      const id = sha256Hex(body.device).slice(0, 32);
      if (body.tools.length > 0) records.put(account.id, CAPTURE, body, id);
      else records.remove(account.id, CAPTURE, id);
      return {};
    },
  };
});
