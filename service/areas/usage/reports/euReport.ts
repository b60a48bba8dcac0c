/**
 * Which vendors got an account's calls, and where they work. The file's last row is an Ed25519 signature over all
 * bytes before it. Such a signature has no random part, so the same calls give the same file.
 */
import { createPrivateKey, createPublicKey, generateKeyPairSync, sign } from "node:crypto";
import type { ReportPeriod } from "#common/api/usage/periods.ts";
import type { EuComplianceReport } from "#common/api/usage/reports.ts";
import { writeCsvRow } from "#common/csv.ts";
import { sumBy } from "#common/figures.ts";
import { dayKey, lastDayOf, readPeriod } from "#common/periods.ts";
import { answersInEurope } from "#common/residency.ts";
import { migrate } from "#node/database.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import type { ServiceContext } from "../../../context.ts";
import { toCsv } from "../../../files.ts";
import { createEncryption } from "../../../services/encryption.ts";
import { createCallReports } from "../../../services/ledger/callReports.ts";

const COLUMNS = [
  "vendor",
  "eu_resident",
  "jurisdiction",
  "calls",
  "tokens_in",
  "tokens_out",
  "from",
  "to",
] as const;
const INSIDE = "EU/EEA or this computer: no transfer";
const OUTSIDE = "Third country: needs Art. 46 safeguards";

export function createEuReport({ db, now, use }: ServiceContext) {
  const [reports, encryption] = [use(createCallReports), use(createEncryption)];
  // STRICT makes SQLite refuse text in a BLOB column, so the sealed key has to be written as
  // bytes.
  migrate(db, "report-signing-key", ["CREATE TABLE report_signing_key (private_key BLOB NOT NULL) STRICT"]);
  const selectKey = db.prepare<[], Buffer>("SELECT private_key FROM report_signing_key").pluck();

  // The key pair is made when the first report is asked for and then kept, so later reports carry
  // the same public key. A row is inserted only when none was found, and nothing here awaits
  // between the two steps. The private key is stored only in its encrypted form; encryptShared and
  // decryptShared must stay a pair, or the stored key can no longer be read.
  function ensureSigningKey() {
    const sealed = selectKey.get();
    if (sealed) return createPrivateKey(encryption.decryptShared(sealed));
    const { privateKey } = generateKeyPairSync("ed25519");
    const pem = privateKey.export({ type: "pkcs8", format: "pem" }).toString();
    db.prepare("INSERT INTO report_signing_key VALUES (?)").run(encryption.encryptShared(pem));
    return privateKey;
  }

  return (accountId: string, from: ReportPeriod): { report: EuComplianceReport; csv: string } => {
    const period = readPeriod(from, now());
    const vendors = reports
      .group({ accountId, ...period }, ["vendor"], ["calls", "tokens_in", "tokens_out"])
      .map((row) => {
        const eu_resident = answersInEurope(row.vendor);
        // Both fields come from the one flag, so the yes or no and its wording cannot disagree.
        return { ...row, eu_resident, jurisdiction: eu_resident ? INSIDE : OUTSIDE };
      });
    const key = ensureSigningKey();
    // This exact text is what gets signed. To check a file, take the bytes before its signature
    // row and verify them with the report's public_key; a change to columns, row order or number
    // format changes the signature too.
    const signed = toCsv(
      COLUMNS,
      vendors.map((row) => ({ ...row, from: dayKey(period.since), to: dayKey(lastDayOf(period, now())) })),
    );
    // Base64 may begin with "+", which a spreadsheet would read as a formula: the prefix names the scheme and ends that.
    const signature = `ed25519:${sign(null, Buffer.from(signed), key).toString("base64")}`;
    // The signature row is as wide as the others: its label and the signature fill the first two
    // of eight columns, and six nulls fill the rest.
    const csv = signed + writeCsvRow(["signature", signature, ...COLUMNS.slice(2).map(() => null)]);

    const total = sumBy(vendors, (row) => row.calls);
    const inside = sumBy(vendors, (row) => (row.eu_resident ? row.calls : 0));
    // The hash covers the whole file with its signature row, while the signature covers only what
    // comes before that row. Calls that did not stay inside are the remainder, so the two counts
    // add up to the total.
    const report = {
      summary: { total_calls: total, eu_resident_calls: inside, cross_border_scc_calls: total - inside },
      vendors,
      report_sha256: sha256Hex(csv),
      public_key: createPublicKey(key).export({ type: "spki", format: "der" }).toString("base64"),
    };
    return { report, csv };
  };
}
