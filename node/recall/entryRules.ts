/**
 * The lists and patterns by which a passage's words are entered. They grow with nearly every version, and what was entered
 * before would keep the marks of its time.
 */
import { FOLDING } from "#common/foldText.ts";
import type { Database } from "../database.ts";
import { sha256Hex } from "../sha256Hex.ts";
import { KIND_RULES } from "./factKinds.ts";
import { RENEW_WORDS } from "./passageIndex.ts";
import { SENSITIVE_RULES } from "./sensitiveMatters.ts";
import { SELF_RULES } from "./words.ts";

export const ENTRY_RULES = [...KIND_RULES, ...SENSITIVE_RULES, ...SELF_RULES];
const RULES = [FOLDING, ...ENTRY_RULES].map(String).join("\n");
/** As large as the number that SQLite keeps for its users in a database's head. */
const MARK = Number.parseInt(sha256Hex(RULES).slice(0, 7), 16);

/** Has the words of all passages entered anew, in the background, once these rules have changed. */
export function renewWordsByNewRules(db: Database): void {
  const renew = db.transaction(() => {
    if (db.pragma("user_version", { simple: true }) === MARK) return;
    db.exec(RENEW_WORDS);
    db.pragma(`user_version = ${MARK}`);
  });
  renew.immediate();
}
