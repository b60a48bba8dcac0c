/**
 * Agents that run on this computer through the daemon. Only what the contract declares reaches the window, and only
 * exactly as it came.
 */

import { looseNumber } from "#common/normalise.ts";
import { CodedError, isCodedError } from "#node/errors.ts";
import { EVENTS } from "../bridge/contract/events.ts";
import type { EventPayload, Result } from "../bridge/contract.ts";
import type { Provider } from "../bridge/providers.ts";
import type { Unread } from "./daemonCommands.ts";
import { DaemonCommandError, type IpcClient } from "./driftwellIpcClient.ts";
import { readExactly, readExactReply } from "./readReply.ts";

export type DeviceAgentEvent = EventPayload<"agents.deviceEvent">;

/**
 * Codes of the IPC client that all reach the window as DAEMON_NOT_RUNNING, so a timeout or a
 * failed login reads like a daemon that is not there.
 */
const UNREACHABLE = [
  "RUNTIME_UNAVAILABLE",
  "RUNTIME_TIMEOUT",
  "RUNTIME_PROTOCOL_ERROR",
  "RUNTIME_AUTH_FAILED",
];
/**
 * One letter, then at most 63 letters, digits or underscores: "NOPE" passes, while "" and
 * "no-such" do not.
 */
const USABLE_CODE = /^[A-Za-z][A-Za-z0-9_]{0,63}$/;

/**
 * The order of the cases matters: unreachable first, then the daemon's own refusal, then a version
 * mismatch. Whatever is left, including errors without a code, becomes COMMAND_FAILED, and its own
 * message stays out of the window.
 */
function commandFailure(failure: unknown): CodedError {
  if (isCodedError(failure)) {
    if (UNREACHABLE.includes(failure.code))
      return new CodedError("DAEMON_NOT_RUNNING", "Corvane's local service is not running.");
    if (failure instanceof DaemonCommandError && USABLE_CODE.test(failure.daemonCode ?? ""))
      return new CodedError(failure.daemonCode ?? "", failure.message.slice(0, 500));
    if (failure.code === "RUNTIME_VERSION_MISMATCH") return new CodedError(failure.code, failure.message);
  }
  return new CodedError("COMMAND_FAILED", "The device could not complete that request.");
}

/**
 * Returning never keeps the awaited type of a request unchanged behind catch.
 */
const rethrow = (failure: unknown): never => {
  throw commandFailure(failure);
};

function needAnswer<C extends `agents.${keyof Provider<"agents">}`>(
  channel: C,
  reply: Unread<Result<C>>,
): Result<C> {
  const answer = readExactReply(channel, reply);
  if (!answer) throw new CodedError("COMMAND_FAILED", "The device returned an unexpected answer.");
  return answer;
}

export function createDeviceAgentsProvider({
  client,
  onEvent,
}: {
  client: IpcClient;
  onEvent: (event: DeviceAgentEvent) => void;
}): Provider<"agents"> {
  return {
    deviceStatus: async () =>
      needAnswer("agents.deviceStatus", await client.request("AGENT_DEVICE_STATUS").catch(rethrow)),
    deviceApprovals: async () =>
      needAnswer("agents.deviceApprovals", await client.request("AGENT_DEVICE_APPROVALS").catch(rethrow)),
    deviceDecide: async (decision) =>
      needAnswer("agents.deviceDecide", await client.request("AGENT_DEVICE_DECIDE", decision).catch(rethrow)),
    deviceGiveResult: async (run) =>
      needAnswer(
        "agents.deviceGiveResult",
        await client.request("AGENT_DEVICE_GIVE_RESULT", run).catch(rethrow),
      ),
    async deviceRuns({ limit: given }) {
      // A missing limit or a fraction such as 2.5 gives 50; an integer goes through looseNumber
      // with the bounds 1 and 200.
      const limit = Number.isInteger(given) ? looseNumber(given, 1, 200) : 50;
      return needAnswer(
        "agents.deviceRuns",
        await client.request("AGENT_DEVICE_RUNS", { limit }).catch(rethrow),
      );
    },

    async deviceRun({ agentRef, goal, egressCeiling, model }) {
      const schema = EVENTS["agents.deviceEvent"].payload;
      // The end can come in the same read as the beginning, before there is anything to close.
      let finished = false;
      // Stands in until subscribe has resolved, so that the listener below can call it at any
      // time.
      let close = () => {};
      // An empty agentRef or model is left out as a key instead of being sent empty.
      const wanted = { ...(agentRef && { agentRef }), goal, egressCeiling, ...(model && { model }) };
      const subscription = await client
        .subscribe("AGENT_DEVICE_RUN", wanted, (line) => {
          const event = readExactly(schema, line);
          if (!event) return;
          // The connection must close after the last event even when onEvent throws.
          try {
            onEvent(event);
          } finally {
            if (event.name === "run.finished") {
              finished = true;
              close();
            }
          }
        })
        .catch(rethrow);
      close = subscription.close;
      // Events that share a piece with the opening line arrive before this await continues. A
      // run.finished among them has called only the empty close, so the real one is called here.
      if (finished) close();
      return needAnswer("agents.deviceRun", subscription);
    },
  };
}
