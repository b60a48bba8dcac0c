/** `dw import <path>`: takes another assistant's export into the local history. */
import { resolve } from "node:path";
import { IMPORT_VENDORS } from "../../../common/vocabulary.ts";
import { importHistory } from "../../history/imports/importHistory.ts";
import { type Command, withHistory } from "../command.ts";

/**
 * The usage and the message for an unknown source both read IMPORT_VENDORS, so a new vendor there
 * appears in each.
 */
export const importCommand: Command = {
  usage: `import <file or folder> [--vendor ${IMPORT_VENDORS.join("|")}] [--json]`,
  async run({ words: [path], options, print }) {
    if (!path) throw new Error("Name the file or folder to import.");
    const vendor = IMPORT_VENDORS.find((known) => known === options.vendor);
    // A source left out goes on to importHistory as undefined, but a misspelt one stops here,
    // before withHistory is called. Otherwise it would look like one left out, because find gives
    // undefined for both.
    if (options.vendor !== undefined && !vendor)
      throw new Error(`Unknown source. Known are: ${IMPORT_VENDORS.join(", ")}.`);
    const report = await withHistory((history) => importHistory({ path: resolve(path), vendor, history }));
    print(
      options.json
        ? JSON.stringify(report)
        : `Imported ${report.written} of ${report.stats.conversations} ${report.vendor} conversations with ${report.stats.totalMessages} messages.`,
    );
  },
};
