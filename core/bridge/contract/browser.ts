/** The isolated browser that agents drive. */
import { array, boolean, literal, object, text } from "../schema.ts";
import { BROWSER_STATE } from "./shapes.ts";

/**
 * Declares the calls by which the window watches and steers the browser. The result of getState
 * has the same schema as the payload of the "browser.changed" event, so one reader can handle
 * both. An approval is answered by its id, which ties the choice to one request, and accepted
 * tells whether it took effect. A standing permission is the pair of agentId and host:
 * removeAllowedSite needs both, with at least one character each, as listAllowedSites gives them.
 */
export const browser = {
  summary: "The isolated browser that agents drive.",
  methods: {
    getState: { summary: "What the agent browser shows and does.", params: null, result: BROWSER_STATE },
    respondToApproval: {
      summary: "Answers the approval that waits, if the choice fits it.",
      params: object({ id: text(1, 64), choice: literal("once", "always", "run", "deny") }),
      result: object({ accepted: boolean() }),
    },
    stopRun: {
      summary: "Cuts one run off from the browser.",
      params: object({ runId: text(1, 128) }),
      result: object({ runId: text(0, 128), stopped: boolean() }),
    },
    setUserControl: {
      summary: "The user takes the browser over, or hands it back.",
      params: object({ on: boolean() }),
      result: object({ userControl: boolean() }),
    },
    listAllowedSites: {
      summary: "The sites that agents may always open.",
      params: null,
      result: object({
        sites: array(object({ agentId: text(0, 128), host: text(0, 253) }), { maxLength: 1000 }),
      }),
    },
    removeAllowedSite: {
      summary: "Withdraws an agent's standing permission for a site.",
      params: object({ agentId: text(1, 128), host: text(1, 253) }),
      result: object({ removed: boolean() }),
    },
    clearData: {
      summary: "Closes every tab and wipes cookies, storage and cache.",
      params: null,
      result: object({ cleared: boolean() }),
    },
  },
};
