/** The user's memory for other AI tools: over the Model Context Protocol, as actions, and the sign-in to both. */
import { WebStandardStreamableHTTPServerTransport } from "@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js";
import type { Context } from "hono";
import { MEMORY_RIGHTS, type MemoryRight, mcpApi } from "#common/api/mcp.ts";
import { asRecord } from "#common/normalise.ts";
import { createToolServer } from "#node/toolServer.ts";
import { notFound, refuse } from "../../errors.ts";
import { createLoopTurns } from "../../loopTurns.ts";
import { readJson } from "../../requests.ts";
import { defineRoutes } from "../../routes.ts";
import { createApiKeys, type Program } from "../../services/auth/apiKeys.ts";
import { createPrograms } from "../../services/auth/programs.ts";
import type { Session } from "../../services/auth/sessions.ts";
import { createRateLimits } from "../../services/rateLimits.ts";
import { describeActions } from "./openApi.ts";
import { createMemoryTools } from "./tools.ts";

/**
 * Counted by session id and shared by both ways in, since each goes through admit.
 */
const CALLS_A_MINUTE = 120;

export default defineRoutes(mcpApi, ({ log, use }) => {
  const [programs, apiKeys, limits] = [use(createPrograms), use(createApiKeys), use(createRateLimits)];
  const { tools, call } = use(createMemoryTools);
  const turns = use(createLoopTurns);
  // The tool server needs to know which tools only read; clients see this as the read-only hint.
  const served = Object.fromEntries(
    Object.entries(tools).map(([name, tool]) => [
      name,
      { ...tool, isReadOnly: tool.right === "memory.read" },
    ]),
  );

  /** The status is what makes a program ask its user for more; a tool's own error does not. */
  function requireRight(c: Context, program: Program, right: MemoryRight): void {
    if (program.may(right)) return;
    // Names the missing right, for example scope="memory.write", so the program can ask its user
    // for exactly that.
    c.header("WWW-Authenticate", programs.challenge(c, [right], "insufficient_scope"));
    throw refuse(403, "insufficient_scope", `${program.name} may not do this. Connect it again to allow it.`);
  }

  // Counts the calls before any of them runs and names the caller for the tools. A batch of 100
  // takes 100 of the minute's calls.
  function admit(session: Session, calls = 1) {
    const program = apiKeys.findProgram(session) as Program;
    for (let call = 0; call < calls; call++) limits.take(`program ${session.id}`, CALLS_A_MINUTE);
    return { program, caller: { accountId: session.account_id, program: program.name } };
  }

  // A GET would open a stream for messages from the server, but here each POST gets its whole
  // answer and no connection outlives it.
  const refuseStream = () => {
    throw refuse(405, "method_not_allowed", "This endpoint answers each call by itself.");
  };

  return {
    "POST /mcp": async ({ session, c }) => {
      const parsedBody = readJson(await c.req.text());
      // One request may bring many calls.
      const messages = [parsedBody].flat().map(asRecord);
      const { program, caller } = admit(session, messages.length);
      // All messages are checked before the first one runs, so a batch with one forbidden call is
      // refused whole. Once the transport answers, a refusal could no longer set the HTTP status.
      for (const message of messages) {
        const tool = message.method === "tools/call" && tools[String(asRecord(message.params).name)];
        if (tool) requireRight(c, program, tool.right);
      }
      // A server and a transport are made for each request and closed after it, so nothing is kept
      // between calls. Turns go by account, so programs of the same user share them.
      const server = createToolServer(served, log, async (name, input) => {
        await turns.take(caller.accountId);
        return turns.count(caller.accountId, () => call(name, caller, input));
      });
      // Without a session id generator the transport is stateless, and it answers in JSON instead
      // of an event stream.
      const transport = new WebStandardStreamableHTTPServerTransport({ enableJsonResponse: true });
      await server.connect(transport);
      // The request's body was already read above and can't be read twice, so the parsed one is
      // passed along.
      return transport.handleRequest(c.req.raw, { parsedBody }).finally(() => server.close());
    },
    "GET /mcp": refuseStream,

    "GET /mcp/actions/openapi.json": ({ c }) => c.json(describeActions(programs.originOf(c), tools)),
    "POST /mcp/actions/:tool": async ({ session, params, c }) => {
      // Looks only at the object's own names, so a path such as "constructor" finds no tool and
      // gets a 404.
      const tool = Object.hasOwn(tools, params.tool) ? tools[params.tool] : undefined;
      if (!tool) throw notFound("There is no such action.");
      const { program, caller } = admit(session);
      // Checked before the body is read, so a program without the right gets its 403 whatever it
      // sent.
      requireRight(c, program, tool.right);
      return c.json({ result: await call(params.tool, caller, readJson(await c.req.text())) });
    },

    "GET /.well-known/oauth-protected-resource": ({ c }) =>
      c.json({
        resource: programs.resourceOf(c),
        authorization_servers: [programs.originOf(c)],
        scopes_supported: MEMORY_RIGHTS,
        bearer_methods_supported: ["header"],
        resource_name: "Corvane memory",
      }),
    "GET /.well-known/oauth-authorization-server": ({ c }) => {
      // The addresses follow the origin of the request, so a client is sent on to the same host
      // that it asked.
      const origin = programs.originOf(c);
      return c.json({
        issuer: origin,
        authorization_endpoint: `${origin}/allow-program`,
        token_endpoint: `${origin}/oauth/token`,
        registration_endpoint: `${origin}/oauth/register`,
        scopes_supported: MEMORY_RIGHTS,
        response_types_supported: ["code"],
        grant_types_supported: ["authorization_code", "refresh_token"],
        code_challenge_methods_supported: ["S256"],
        token_endpoint_auth_methods_supported: ["none"],
      });
    },
    "POST /oauth/register": ({ body, c }) => c.json(programs.register(c, body), 201),
    "POST /oauth/token": async ({ c }) => {
      // OAuth sends this request as a form, not as JSON. The answer carries tokens, so no cache
      // may keep it.
      const form = Object.fromEntries(new URLSearchParams(await c.req.text()));
      c.header("Cache-Control", "no-store");
      return c.json(programs.exchange(form));
    },
    "GET /v1/program-access": ({ query }) => programs.describe(query),
    "POST /v1/program-access": ({ account, body: { allow, ...request } }) => {
      // Called only for its checks: it refuses a foreign redirect address or resource before an
      // answer, and with it a code, is made.
      programs.describe(request);
      return { redirect_to: programs.answer(account.id, request, allow) };
    },
  };
});
