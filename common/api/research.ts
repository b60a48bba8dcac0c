/** One question to several models: compared, debated, or passed down a pipeline. */
import { z } from "zod";
import { type DebateResult, PIPELINE_ROLES, type ResearchResult } from "../chat/research.ts";
import {
  attachments,
  conversationFields,
  earlierMessages,
  FILES_BODY_BYTES,
  PROMPT_BODY_BYTES,
  promptOptions,
  promptText,
  standIns,
  turnId,
} from "./chat.ts";
import { type Contract, reply } from "./contract.ts";

const name = z.string().trim().max(300);

const researchBody = z.object({
  ...conversationFields,
  prompt: promptText,
  context: earlierMessages,
  attachments,
  /** In "compare": the answer that the models' own answers are held against. */
  answer: z.object({ text: promptText, model: name }).optional(),
  /** That answer comes from a web search: who knows only older things would contradict it. */
  web_search: z.boolean().default(false),
  /** Those of the question that it answers: whoever checks it is told the same of memory, sources and earlier files. */
  prompt_options: promptOptions.optional(),
  stand_ins: standIns,
  turn_id: turnId,
  /** Null leaves the choice of a model to the service. */
  models: z.array(name.nullable()).max(5).default([]),
  mode: z.enum(["compare", "debate", "pipeline"]).default("compare"),
  include_sources: z.boolean().default(true),
  rounds: z.int().min(1).max(4).default(2),
  stages: z
    .array(z.object({ role: z.enum(PIPELINE_ROLES), model: name.nullish() }))
    .max(PIPELINE_ROLES.length)
    .default([]),
});
export type ResearchBody = z.output<typeof researchBody>;

const rounds = z.int().min(1).max(10);
const modelIds = z.array(name).max(50).default([]);

/** Models are named by their bare ids here, without the vendor. */
const debateBody = z.object({
  turn_id: turnId,
  question: promptText,
  rawMode: z.boolean().default(false),
  contextLayers: z.array(z.enum(["memory", "goals", "guidelines", "history", "project"])).default([]),
  strategy: z.enum(["auto", "policy", "manual"]).default("auto"),
  envelope: z
    .object({
      costCeilingUsd: z.number().min(0).optional(),
      maxRounds: rounds.default(5),
      /** 0 stands for an emptied field. */
      participantsMin: z.int().min(0).max(6).default(0),
      participantsMax: z.int().min(0).max(6).default(0),
      requiredModels: modelIds,
      forbiddenModels: modelIds,
    })
    .prefault({}),
  domain: z.enum(["code", "legal", "strategy", "general", ""]).default(""),
  participants: z
    .array(z.object({ id: name.min(1), role: name.nullish() }))
    .max(6)
    .default([]),
  maxRounds: rounds.default(3),
});
export type DebateBody = z.output<typeof debateBody>;

export const researchApi = {
  "POST /v1/research": {
    access: "account",
    maxBodyBytes: FILES_BODY_BYTES,
    body: researchBody,
    reply: reply<ResearchResult>(),
  },
  "GET /v1/devezezaze/debate-roles": {
    access: "account",
    reply: reply<{ roles: { id: string; name: string }[] }>(),
  },
  "POST /v1/devezezaze/debate": {
    access: "account",
    maxBodyBytes: PROMPT_BODY_BYTES,
    body: debateBody,
    reply: reply<DebateResult>(),
  },
} satisfies Contract;
