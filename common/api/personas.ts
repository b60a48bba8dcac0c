import { type Contract, reply } from "./contract.ts";

export const personasApi = {
  "GET /v1/corvane/personas": {
    access: "account",
    reply: reply<{ personas: { id: string }[]; active_id: string }>(),
  },
  "POST /v1/corvane/personas/:id/activate": { access: "account", reply: reply<{ active_id: string }>() },
} satisfies Contract;
