/** What a diagnostics screen explains, and a quick test of what the core process itself rests on. */
import { messageOf } from "#node/errors.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { listMethods } from "../bridge/contract.ts";
import { catalogOf, type ErrorCatalogEntry } from "./osLog/osLogCatalog.ts";

/**
 * Each entry can be found by its code or its catalogCode. Both must be in upper case, because the
 * lookup raises what it is given before comparing. The doctor wants at least four entries, as many
 * as are listed here, so taking one out also means lowering that number.
 */
export const DESKTOP_DIAGNOSTIC_CATALOG = catalogOf([
  {
    code: "E_CRVD_BRIDGE_UNAVAILABLE",
    catalogCode: "CRVD-BRG-1001",
    level: "error",
    category: "bridge",
    retryable: true,
    title: "Typed desktop bridge unavailable",
    message: "The desktop shell's isolation script has not attached the bridge to the window's page.",
    hint: "Restart Corvane Desktop, or build it again with npm run build.",
  },
  {
    code: "E_CRVD_RUNTIME_OFFLINE",
    catalogCode: "CRVD-RUN-1002",
    level: "warn",
    category: "runtime",
    retryable: true,
    title: "Local service disconnected",
    message: "The local service is not currently reachable.",
    hint: "Restart Corvane Desktop, which starts the local service.",
  },
  {
    code: "E_CRVD_VAULT_SEALED",
    catalogCode: "CRVD-VLT-2001",
    level: "warn",
    category: "vault",
    retryable: true,
    title: "Local encrypted vault is sealed",
    message: "Your local vault requires unlocking before reading or writing encrypted items.",
    hint: "Unlock the vault with your recovery phrase or OS credential store.",
  },
  {
    code: "E_CRVD_TESK_INVALID",
    catalogCode: "CRVD-TESK-3001",
    level: "error",
    category: "protocol",
    retryable: false,
    title: "Invalid Tesk or Brel envelope",
    message: "The envelope failed schema or canonical SHA-256 signature verification.",
    hint: "Inspect the envelope in Settings > Diagnostics.",
  },
]);

/**
 * Trims and raises the input, so " e_crvd_vault_sealed " finds E_CRVD_VAULT_SEALED. Null and
 * undefined match no entry and give null.
 */
export function lookupDesktopError(code?: string | null): ErrorCatalogEntry | null {
  const wanted = code?.trim().toUpperCase();
  const entries = Object.values(DESKTOP_DIAGNOSTIC_CATALOG);
  // All codes are tried before the first catalogCode, so a match by code wins wherever it stands
  // in the list.
  return (
    entries.find((entry) => entry.code === wanted) ??
    entries.find((entry) => entry.catalogCode === wanted) ??
    null
  );
}

interface DoctorCheck {
  name: string;
  status: "ok" | "error";
  detail: string;
}

/**
 * A throw from the hash turns into a check with status "error", so the doctor can still report the
 * others.
 */
function checkDigest(): DoctorCheck {
  const name = "crypto_primitives";
  try {
    const digest = sha256Hex("corvane-desktop-doctor");
    const detail = "SHA-256 and the crypto primitives of Node.js are ready";
    // SHA-256 gives 32 bytes, which are 64 characters in hex. Only the length is compared, not the
    // digest itself.
    return { name, status: digest.length === 64 ? "ok" : "error", detail };
  } catch (failure) {
    return { name, status: "error", detail: messageOf(failure) };
  }
}

export function runDesktopDoctor() {
  const start = performance.now();
  // The least count is itself enough: 4 of 4 is "ok", 3 of 4 is "error".
  const enough = (name: string, count: number, least: number, what: string): DoctorCheck => ({
    name,
    status: count >= least ? "ok" : "error",
    detail: `${count} ${what} registered`,
  });
  const entries = Object.keys(DESKTOP_DIAGNOSTIC_CATALOG).length;
  const checks = [
    enough("typed_ipc_bridge_schema", listMethods().length, 10, "typed IPC bridge methods"),
    checkDigest(),
    enough("error_catalog", entries, 4, "structured desktop error codes"),
  ];
  // One failed check makes the whole report unhealthy. A run of 0.3 ms rounds to 0 and is reported
  // as 1, so elapsedMs is never zero.
  return {
    healthy: checks.every(({ status }) => status === "ok"),
    app: "corvane-desktop",
    elapsedMs: Math.max(1, Math.round(performance.now() - start)),
    checks,
  };
}
