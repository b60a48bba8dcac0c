/** The failures that the core process writes to the system's log, with what a person can do about each. */
import type { SeverityLevel } from "./osLogLevels.ts";

export interface ErrorCatalogEntry {
  readonly code: string;
  readonly catalogCode: string;
  readonly level: SeverityLevel["name"];
  readonly category: string;
  readonly retryable: boolean;
  readonly title: string;
  readonly message: string;
  readonly hint: string;
}

export const catalogOf = (entries: ErrorCatalogEntry[]): Readonly<Record<string, ErrorCatalogEntry>> =>
  Object.freeze(Object.fromEntries(entries.map((entry) => [entry.code, Object.freeze(entry)])));

export const INTERNAL_ERROR_ENTRY: ErrorCatalogEntry = {
  code: "E_INTERNAL",
  catalogCode: "CRVD-SYS-9001",
  level: "error",
  category: "internal",
  retryable: true,
  title: "Unexpected desktop error",
  message: "An unexpected error occurred in Corvane Desktop.",
  hint: "Retry the operation or check system logs.",
};

export const CORVANE_DESKTOP_ERROR_CATALOG = catalogOf([
  {
    code: "E_VAULT_LOCKED",
    catalogCode: "CRVD-VLT-1001",
    level: "warn",
    category: "vault",
    retryable: true,
    title: "Local vault is locked",
    message: "Unlock your Corvane Desktop vault to access encrypted documents and keys.",
    hint: "Enter your vault passphrase or biometric unlock.",
  },
  {
    code: "E_IPC_UNAUTHORIZED",
    catalogCode: "CRVD-IPC-2001",
    level: "error",
    category: "security",
    retryable: false,
    title: "Unauthorized IPC request",
    message: "The desktop shell's security boundary rejected a request of the window's page.",
    hint: "Restart Corvane Desktop if this problem persists.",
  },
  {
    code: "E_RUNTIME_UNAVAILABLE",
    catalogCode: "CRVD-RUN-3001",
    level: "warn",
    category: "runtime",
    retryable: true,
    title: "Local service unavailable",
    message: "Could not connect to Corvane's local service.",
    hint: "Check Settings > Diagnostics or retry.",
  },
  {
    code: "E_FS_PERMISSION",
    catalogCode: "CRVD-FS-4001",
    level: "error",
    category: "filesystem",
    retryable: false,
    title: "File permission denied",
    message: "Corvane Desktop does not have OS permission to access the selected path.",
    hint: "Grant folder access in your OS privacy settings.",
  },
  INTERNAL_ERROR_ENTRY,
]);
