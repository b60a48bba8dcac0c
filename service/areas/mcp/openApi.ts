/** The same tools as actions over plain HTTPS, described for assistants that read OpenAPI. */
import { z } from "zod";
import type { MemoryTool } from "./tools.ts";

/**
 * Has the shape in which the route for actions answers, with the tool's text under "result". It is
 * shared by all actions, since every tool returns text.
 */
const TEXT_REPLY = {
  "200": {
    description: "The result, as a text for the model",
    content: {
      "application/json": {
        schema: { type: "object", properties: { result: { type: "string" } }, required: ["result"] },
      },
    },
  },
};

/**
 * Built from the same tools that the MCP endpoint serves, so a new tool becomes an action by
 * itself: remember_fact turns into /mcp/actions/remember_fact. The name is also the operationId.
 * Each input schema comes from zod, and its $schema is set to undefined so that it vanishes when
 * the document is written as JSON.
 */
export const describeActions = (origin: string, tools: Readonly<Record<string, MemoryTool>>) => ({
  openapi: "3.1.0",
  info: {
    title: "Corvane memory",
    version: "1.0.0",
    description: "Search and add to the memory of the user whose key the request brings.",
  },
  servers: [{ url: origin }],
  security: [{ key: [] }],
  components: {
    schemas: {},
    securitySchemes: {
      key: { type: "http", scheme: "bearer", description: "An API key of Corvane" },
    },
  },
  paths: Object.fromEntries(
    Object.entries(tools).map(([name, { title, description, right, input }]) => [
      `/mcp/actions/${name}`,
      {
        post: {
          operationId: name,
          summary: title,
          description,
          // An assistant asks its user before each call that changes something.
          "x-openai-isConsequential": right === "memory.write",
          requestBody: {
            required: true,
            content: { "application/json": { schema: { ...z.toJSONSchema(input), $schema: undefined } } },
          },
          responses: TEXT_REPLY,
        },
      },
    ]),
  ),
});
