/** Agent runs on this device. */
import { array, boolean, jsonObject, literal, number, object, optional, text } from "../schema.ts";

const toolName = text(0, 128);

export const agents = {
  summary: "Agent runs on this device.",
  methods: {
    deviceStatus: {
      summary: "Whether agents can run here, and which other devices they reach.",
      params: null,
      result: object({
        enabled: boolean(),
        error: optional(text(0, 64)),
        transport: text(0, 32),
        delegateRunning: boolean(),
        peers: array(
          object({
            idShort: text(0, 16),
            name: optional(text(0, 200)),
            online: boolean(),
            tools: array(toolName, { maxLength: 100 }),
          }),
          { maxLength: 50 },
        ),
        servedTools: array(toolName, { maxLength: 100 }),
      }),
    },
    deviceRun: {
      summary: "Sets an agent to work on a goal.",
      params: object({
        agentRef: optional(text(1, 256)),
        goal: text(1, 20_000),
        egressCeiling: literal("local-only", "peer-ok", "cloud-ok"),
        /** Does all of its work. Without it, the selected one does. */
        model: optional(object({ vendor: text(1, 64), modelId: text(1, 128) })),
      }),
      result: object({ runId: text(1, 64), agentId: text(1, 200) }),
    },
    deviceApprovals: {
      summary: "The actions that wait for the user, with their exact arguments.",
      params: null,
      result: object({
        approvals: array(
          object({
            runId: text(1, 64),
            agentId: text(0, 200),
            actionName: text(0, 128),
            arguments: optional(jsonObject()),
            /** Of a file that is there: the lines that go from this one on, and those that take their place. */
            change: optional(object({ line: number(), removed: text(0, 20_000), added: text(0, 20_000) })),
            sideEffects: optional(text(0, 64)),
            executionPlane: optional(text(0, 64)),
            precededBy: optional(array(text(0, 128), { maxLength: 100 })),
            createdAt: text(0, 64),
            expiresAt: text(0, 64),
          }),
          { maxLength: 200 },
        ),
      }),
    },
    deviceDecide: {
      summary: "Approves or rejects the action that a run waits for.",
      params: object({ runId: text(1, 64), approve: boolean() }),
      result: object({ runId: text(1, 64), status: text(0, 64) }),
    },
    deviceGiveResult: {
      summary: "Hands the result of a run over to its task, where others may read it.",
      params: object({ runId: text(1, 64) }),
      result: object({ runId: text(1, 64), result: literal("given") }),
    },
    deviceRuns: {
      summary: "The latest runs, without their goals and output.",
      params: object({ limit: optional(number()) }),
      result: object({
        runs: array(
          object({
            runId: text(1, 64),
            agentId: text(0, 200),
            status: text(0, 64),
            ceiling: optional(text(0, 32)),
            startedAt: optional(text(0, 64)),
            finishedAt: optional(text(0, 64)),
            steps: optional(number()),
            totalCostUsd: optional(number()),
            totalTokens: optional(number()),
            toolsCalled: optional(array(toolName, { maxLength: 200 })),
            modelPath: optional(text(0, 200)),
            error: optional(text(0, 64)),
            result: optional(literal("given", "held")),
          }),
          { maxLength: 200 },
        ),
      }),
    },
  },
};
