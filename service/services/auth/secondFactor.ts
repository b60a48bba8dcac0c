/** The second step of a sign-in: codes of an authenticator app, and recovery codes for when it is lost. */
import { randomInt } from "node:crypto";
import { Secret, TOTP } from "otpauth";
import { migrate } from "#node/database.ts";
import type { ServiceContext } from "../../context.ts";
import { refuse } from "../../errors.ts";
import { createDiskReserve } from "../diskReserve.ts";
import { createEncryption } from "../encryption.ts";
import { createRateLimits } from "../rateLimits.ts";
import { hashToken } from "./tokens.ts";

interface Stored {
  readonly account_id: string;
  /** Encrypted. */
  readonly secret: string;
  readonly enabled: 0 | 1;
  /** No code works twice. */
  readonly last_step: number;
}

const PERIOD_S = 30;
const RECOVERY_CODES = 10;
/** Without letters and digits that look alike. */
const ALPHABET = "abcdefghjkmnpqrstuvwxyz23456789";

const newRecoveryCode = () => {
  const part = () => Array.from({ length: 5 }, () => ALPHABET[randomInt(ALPHABET.length)]).join("");
  return `${part()}-${part()}`;
};
const recoveryHash = (code: string) => hashToken(code.toLowerCase().replace(/[^a-z0-9]/g, ""));

export function createSecondFactor({ db, now, use }: ServiceContext) {
  const [limits, encryption] = [use(createRateLimits), use(createEncryption)];
  const reserve = use(createDiskReserve);
  migrate(db, "second-factor", [
    `CREATE TABLE IF NOT EXISTS second_factors (
    account_id TEXT PRIMARY KEY REFERENCES accounts ON DELETE CASCADE, secret TEXT NOT NULL, enabled INTEGER NOT NULL,
    last_step INTEGER NOT NULL
  ) STRICT;
  CREATE TABLE IF NOT EXISTS recovery_codes (
    account_id TEXT NOT NULL REFERENCES accounts ON DELETE CASCADE, hash TEXT NOT NULL, PRIMARY KEY (account_id, hash)
  ) STRICT`,
    encryption.encryptColumn("second_factors", "secret"),
  ]);
  const find = db.prepare<[string], Stored>("SELECT * FROM second_factors WHERE account_id = ?");
  const write = db.prepare("INSERT OR REPLACE INTO second_factors VALUES (?, ?, ?, ?)");
  const addCode = db.prepare("INSERT INTO recovery_codes VALUES (?, ?)");
  const dropCodes = db.prepare("DELETE FROM recovery_codes WHERE account_id = ?");
  const dropCode = db.prepare("DELETE FROM recovery_codes WHERE account_id = ? AND hash = ?");

  const totp = (secret: string, label = "") =>
    new TOTP({ issuer: "Corvane", label, secret: Secret.fromBase32(secret), period: PERIOD_S });

  /** The time step that the code belongs to, unless it is wrong or not newer than the last one used. */
  function stepOf({ account_id, secret, last_step }: Stored, code: string): number | undefined {
    const timestamp = now();
    const delta = totp(encryption.decryptCell(account_id, secret)).validate({
      token: code,
      timestamp,
      window: 1,
    });
    const step = delta === null ? 0 : Math.floor(timestamp / 1000 / PERIOD_S) + delta;
    return step > last_step ? step : undefined;
  }

  function accepts(accountId: string, code: string): boolean {
    const stored = find.get(accountId);
    if (!stored?.enabled) return false;
    limits.take(`second factor ${accountId}`, 10, 15);
    const step = stepOf(stored, code);
    // A code is used up before it lets anybody in, also on a full disk.
    return reserve.spend(() =>
      step === undefined
        ? dropCode.run(accountId, recoveryHash(code)).changes > 0
        : write.run(accountId, stored.secret, 1, step).changes > 0,
    );
  }

  function reset(accountId: string): void {
    db.prepare("DELETE FROM second_factors WHERE account_id = ?").run(accountId);
    dropCodes.run(accountId);
  }

  return {
    reset,
    isOn: (accountId: string): boolean => find.get(accountId)?.enabled === 1,
    accepts,

    /** A secret that counts once a code made with it has arrived. */
    begin(accountId: string, label: string) {
      if (find.get(accountId)?.enabled)
        throw refuse(409, "already_enabled", "Two-factor authentication is already on.");
      const secret = new Secret({ size: 20 }).base32;
      write.run(accountId, encryption.encryptCell(accountId, secret), 0, 0);
      return { secret, qr_url: totp(secret, label).toString() };
    },

    /** The recovery codes, which are shown once. Another code brings new ones: the answer may have been lost. */
    enable(accountId: string, code: string): string[] {
      limits.take(`second factor ${accountId}`, 10, 15);
      const stored = find.get(accountId);
      const step = stored && stepOf(stored, code);
      if (!stored || step === undefined) throw refuse(400, "invalid_code", "Invalid or expired code");
      const codes = Array.from({ length: RECOVERY_CODES }, newRecoveryCode);
      db.transaction(() => {
        write.run(accountId, stored.secret, 1, step);
        dropCodes.run(accountId);
        for (const code of codes) addCode.run(accountId, recoveryHash(code));
      })();
      return codes;
    },

    disable(accountId: string, code: string): void {
      if (!accepts(accountId, code)) throw refuse(400, "invalid_code", "Invalid or expired code");
      reset(accountId);
    },
  };
}
