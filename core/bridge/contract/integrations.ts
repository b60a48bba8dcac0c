/** Developer tools that feed their conversations into memory. */
import { array, boolean, literal, number, object, optional, text } from "../schema.ts";

/**
 * Both the `id` in a listing and the `target` of `install` use this list, so a tool added here
 * becomes valid in both places.
 */
const developerTool = literal(
  "claude-desktop",
  "claude-code",
  "cursor-mcp",
  "vscode",
  "gemini",
  "zed",
  "cline",
  "roo",
  "jetbrains",
);
/**
 * `detected` and `configured` are separate, as a tool can be present without being set up.
 */
const integration = object({
  id: developerTool,
  method: text(1, 80),
  hint: text(1, 80),
  detected: boolean(),
  configured: boolean(),
  captureEnabled: optional(boolean()),
  lastCaptureAt: optional(text(0, 40)),
  eventsPerMin: optional(number()),
});

/**
 * `install` answers with the tool's entry in the same shape as `list`, so a caller can put it in
 * place of the old one.
 */
export const integrations = {
  summary: "Developer tools that feed their conversations into memory.",
  methods: {
    list: {
      summary: "The known tools, and whether they are present and set up.",
      params: null,
      result: object({ integrations: array(integration) }),
    },
    install: {
      summary: "Sets a tool up, which must then be restarted.",
      params: object({ target: developerTool }),
      result: object({ integration, restartRequired: boolean() }),
    },
  },
};
