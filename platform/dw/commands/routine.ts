/** `dw routine`: write a routine to start from, and hand one to the runtime. */
import { readFile, writeFile } from "node:fs/promises";
import { resolve } from "node:path";
import { newRoutine } from "../../routines/document.ts";
import { createRoutineStore } from "../../routines/store.ts";
import { type Command, withDatabase } from "../command.ts";

export const routineCommand: Command = {
  usage: "routine new @me/my-routine, or routine import <file>",
  async run({ words: [action, subject], print }) {
    if (action === "new") {
      const id = subject ?? "@me/my-routine";
      const file = resolve(`${id.split("/").at(-1)}.dwn.yml`);
      // Fails where there is one: it may hold somebody's work.
      await writeFile(file, newRoutine(id), { flag: "wx" });
      return print(`Wrote ${file}. Edit it, then run: dw routine import ${file}`);
    }
    if (action !== "import" || !subject) throw new Error("Choose routine new or routine import <file>.");
    const yaml = await readFile(resolve(subject), "utf8");
    const { name, enabled } = await withDatabase((db) => createRoutineStore({ db, now: Date.now }).add(yaml));
    print(`${name} is imported${enabled ? "" : ". Enable its schedule under Routines"}.`);
  },
};
