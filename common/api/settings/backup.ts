/** The backup that Corvane Desktop writes into a folder of the user's computer. */
import { z } from "zod";
import { type Contract, emptyReply, reply } from "../contract.ts";

const report = z.object({
  folder: z.string().max(4_096),
  /** How many conversations lie in the folder. */
  conversations: z.number().int().min(0),
  /** Why the last one could not be written. */
  error: z.string().max(500).nullable(),
});

export type BackupReport = z.infer<typeof report> & { readonly at: string };

export const backupApi = {
  /** The key that reads the folder, and how it went on each signed-in computer. */
  "GET /v1/sync/backup": {
    access: "account",
    admitsKeys: false,
    reply: reply<{ key: string; reports: BackupReport[] }>(),
  },
  "POST /v1/sync/backup": { access: "account", body: report, reply: emptyReply },
} satisfies Contract;
