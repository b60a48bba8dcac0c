/**
 * The lists and patterns by which a passage's words are entered. They grow with nearly every version, and what was entered
 * before would keep the marks of its time.
 */
import { FOLDING } from "#common/foldText.ts";
import type { Database } from "../database.ts";
import { rewriteOnce } from "../rewriteOnce.ts";
import { sha256Hex } from "../sha256Hex.ts";
import { KIND_RULES } from "./factKinds.ts";
import { RENEW_WORDS } from "./passageTables.ts";
import { SENSITIVE_RULES } from "./sensitiveMatters.ts";
import { SELF_RULES } from "./words.ts";

export const ENTRY_RULES = [...KIND_RULES, ...SENSITIVE_RULES, ...SELF_RULES];
const RULES = [FOLDING, ...ENTRY_RULES].map(String).join("\n");
/** As large as the number that SQLite keeps for its users in a database's head. */
const MARK = Number.parseInt(sha256Hex(RULES).slice(0, 7), 16);

/**
 * Has the words of all passages entered anew once these rules have changed. Each text is marked in a row that also holds
 * its vectors, so after years of use all of them at once would hold up the start.
 */
export async function renewWordsByNewRules(db: Database): Promise<void> {
  if (db.pragma("user_version", { simple: true }) === MARK) return;
  const renew = db.prepare(`${RENEW_WORDS} WHERE key = ?`);
  const name = `passage-words-${MARK}`;
  await rewriteOnce(db, {
    name,
    table: "passage_texts",
    rewrite: (key) => void renew.run(key),
  });
  if (!db.open) return;
  // An earlier version may be started in between, and its words are to be renewed once more.
  db.prepare("DELETE FROM rewritings WHERE name = ?").run(name);
  db.pragma(`user_version = ${MARK}`);
}
