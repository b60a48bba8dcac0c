/**
 * Agents that run on this computer through the daemon. Only what the contract declares reaches the window:
 * each reply is projected onto the result's schema and then validated by it.
 */

import { isRecord, looseNumber } from "#common/normalise.ts";
import { CodedError, isCodedError } from "#node/errors.ts";
import { EVENTS } from "../bridge/contract/events.ts";
import { type EventPayload, getMethod, type Result } from "../bridge/contract.ts";
import type { Provider } from "../bridge/providers.ts";
import { type SchemaNode, validate } from "../bridge/schema.ts";
import {
  DaemonCommandError,
  type DaemonReply,
  type DaemonSubscription,
  type IpcClient,
} from "./driftwellIpcClient.ts";

export type DeviceAgentEvent = EventPayload<"agents.deviceEvent">;

const UNREACHABLE = [
  "RUNTIME_UNAVAILABLE",
  "RUNTIME_TIMEOUT",
  "RUNTIME_PROTOCOL_ERROR",
  "RUNTIME_AUTH_FAILED",
];
const USABLE_CODE = /^[A-Za-z][A-Za-z0-9_]{0,63}$/;

/** The fields that the schema names, without those that hold nothing. Nothing is shortened or converted. */
export function project(schema: SchemaNode, value: unknown): unknown {
  const { shape, itemSchema } = schema;
  if (shape && isRecord(value))
    return Object.fromEntries(
      Object.entries(shape)
        .filter(([name]) => Object.hasOwn(value, name) && value[name] !== undefined && value[name] !== null)
        .map(([name, field]) => [name, project(field, value[name])]),
    );
  if (itemSchema && Array.isArray(value)) return value.map((item) => project(itemSchema, item));
  return value;
}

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

type AgentMethod = keyof Provider<"agents">;

function answer<M extends AgentMethod>(method: M, reply: DaemonReply): Result<`agents.${M}`> {
  const schema = getMethod("agents", method)?.result as SchemaNode<Result<`agents.${M}`>>;
  const checked = validate(schema, project(schema, reply));
  if (!checked.ok) throw new CodedError("COMMAND_FAILED", "The device returned an unexpected answer.");
  return checked.value;
}

export function createDeviceAgentsProvider({
  client,
  onEvent,
}: {
  client: IpcClient;
  onEvent: (event: DeviceAgentEvent) => void;
}): Provider<"agents"> {
  const request = async <M extends AgentMethod>(method: M, command: string, args = {}) => {
    const reply = await client.request(command, args).catch((failure) => {
      throw commandFailure(failure);
    });
    return answer(method, reply);
  };

  return {
    deviceStatus: () => request("deviceStatus", "AGENT_DEVICE_STATUS"),
    deviceApprovals: () => request("deviceApprovals", "AGENT_DEVICE_APPROVALS"),
    deviceDecide: ({ runId, approve }) => request("deviceDecide", "AGENT_DEVICE_DECIDE", { runId, approve }),
    deviceRuns: ({ limit }) =>
      request("deviceRuns", "AGENT_DEVICE_RUNS", {
        limit: Number.isInteger(limit) ? looseNumber(limit, 1, 200) : 50,
      }),

    async deviceRun({ agentRef, goal, egressCeiling }) {
      const schema = EVENTS["agents.deviceEvent"].payload;
      let subscription: DaemonSubscription | undefined;
      // The end can come in the same read as the beginning, before there is anything to close.
      let finished = false;
      subscription = await client
        .subscribe("AGENT_DEVICE_RUN", { ...(agentRef && { agentRef }), goal, egressCeiling }, (line) => {
          const event = validate(schema, project(schema, line));
          if (!event.ok) return;
          try {
            onEvent(event.value);
          } finally {
            if (event.value.name === "run.finished") {
              finished = true;
              subscription?.close();
            }
          }
        })
        .catch((failure) => {
          throw commandFailure(failure);
        });
      if (finished) subscription.close();
      return answer("deviceRun", subscription);
    },
  };
}
