/** Keys with which programs reach the API as an account, and the paths for programs that this service lacks. */
import { z } from "zod";
import { type Contract, emptyReply, reply } from "../contract.ts";

const modeScope = z.enum(["inherit", "simple", "advanced"]);
export type ModeScope = z.infer<typeof modeScope>;

export interface ApplicationApiKey {
  id: string;
  label: string | null;
  created_at: string;
  expires_at: string | null;
  mode_scope: ModeScope;
  /** ["api"] for a key, which reads whatever its account can and asks models; the rights of a program that was let in by its sign-in. */
  scopes: string[];
  last_used_at: string | null;
}

export const apiKeysApi = {
  "GET /v1/api-keys": { access: "account", reply: reply<{ keys: ApplicationApiKey[] }>() },
  "POST /v1/api-keys": {
    access: "account",
    body: z.object({
      label: z.string().trim().max(200).optional(),
      mode_scope: modeScope.default("inherit"),
      expires_in_days: z.int().min(1).max(3_650).optional(),
    }),
    /** The only time that the key itself is seen. */
    reply: reply<ApplicationApiKey & { key: string }>(),
  },
  "DELETE /v1/api-keys/:id": { access: "account", reply: emptyReply },
} satisfies Contract;
