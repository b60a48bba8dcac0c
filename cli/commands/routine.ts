/** `dw routine`: write a routine to start from, and hand one to the runtime. */
import { writeFile } from "node:fs/promises";
import { resolve } from "node:path";
import { asRecord } from "#common/normalise.ts";
import { createDriftwellIpcClient } from "#core/runtime/driftwellIpcClient.ts";
import { listAccountCopy, refuseSecondVersion } from "#daemon/routines/accountRoutines.ts";
import { createDocuments } from "#daemon/services/documents.ts";
import { findEndpoint } from "#node/daemonAddress.ts";
import { isCodedError } from "#node/errors.ts";
import { newRoutine, parseRoutine } from "#node/routines/document.ts";
import { createRoutineStore } from "#node/routines/store.ts";
import { type Command, readNamed, withDatabase } from "../command.ts";

/** Only the daemon knows the account. While it is not running, the routine stays on this computer. */
async function importRoutine(yaml: string): Promise<Record<string, unknown>> {
  try {
    const client = createDriftwellIpcClient({ endpoint: findEndpoint(), timeoutMs: 30_000 });
    return asRecord((await client.request("IMPORT_ROUTINE", { yaml })).routine);
  } catch (failure) {
    // The local store is used when the runtime could not be reached. A refusal by a running daemon
    // has to surface, or the routine would be stored here in spite of it.
    if (!isCodedError(failure) || failure.code !== "RUNTIME_UNAVAILABLE") throw failure;
    return withDatabase((db) => {
      const store = createRoutineStore({ db, now: Date.now });
      // A routine that the store does not know yet may still belong to the account. Its copied
      // list in the local database allows that check without the daemon, and a match is refused.
      if (!store.findVersionOf(parseRoutine(yaml)))
        refuseSecondVersion(yaml, listAccountCopy(createDocuments(db)));
      return { ...store.add(yaml) };
    });
  }
}

export const routineCommand: Command = {
  usage: "routine new @me/my-routine, or routine import <file>",
  mostWords: 2,
  async run({ words: [action, subject], print }) {
    if (action === "new") {
      const id = subject ?? "@me/my-routine";
      const file = resolve(`${id.split("/").at(-1)}.dwn.yml`);
      // Fails where there is one: it may hold somebody's work.
      await writeFile(file, newRoutine(id), { flag: "wx" });
      return print(`Wrote ${file}. Edit it, then run: dw routine import ${file}`);
    }
    if (action !== "import" || !subject) throw new Error("Choose routine new or routine import <file>.");
    const yaml = await readNamed(subject);
    const { name, enabled, runner } = await importRoutine(yaml);
    // A runner in the result marks a routine that joined the account.
    const place = runner ? "into your account, and runs on this computer" : "on this computer only";
    print(`${name} is imported ${place}${enabled ? "" : ". Enable its schedule under Routines"}.`);
  },
};
