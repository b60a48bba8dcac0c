/** The window's self-test, and its own copy of the errors that a user may meet. */
import { desktopBridge, teskBridge } from "../../lib/bridge/index.ts";

/**
 * Asks the bridge for the state of the local service and for the registered actions, and makes
 * three checks and one verdict of the answers. A rejected call becomes a missing value instead of
 * an exception, so it shows as a check like the others. The error catalog is separate, fixed data,
 * which the test does not consult.
 */
export interface Check {
  name: string;
  status: "ok" | "warn" | "error";
  detail: string;
}

interface SelfTest {
  healthy: boolean;
  checks: Check[];
  actions: number;
}

/**
 * "unavailable" is also what a missing answer is looked up as, so silence counts as an error.
 */
const SERVICE_STATUS = { ready: "ok", degraded: "warn", unavailable: "error" } as const;

/** Everything in this window came over the bridge, so the first check can only fail where nothing else works. */
export async function runSelfTest(): Promise<SelfTest> {
  // Without a bridge the whole chain below is skipped, its catch included, and `runtime` is
  // undefined.
  const bridge = desktopBridge();
  const runtime = await bridge?.system.getRuntimeStatus().catch(() => undefined);
  // A rejected call and an answer that is not ok end alike: no service data, hence "unavailable"
  // and an error.
  const service = runtime?.ok ? runtime.data : undefined;
  const registry = await teskBridge.listActions().catch(() => undefined);
  // 0 stands for an empty registry and for one that did not answer. The check tells them apart: ok
  // for the first, warn for the second.
  const actions = registry?.actions.length ?? 0;

  const checks: Check[] = [
    bridge
      ? { name: "Typed Desktop Bridge", status: "ok", detail: "The corvaneDesktop bridge is active." }
      : { name: "Typed Desktop Bridge", status: "error", detail: "The corvaneDesktop bridge is missing." },
    {
      name: "Local service",
      status: SERVICE_STATUS[service?.state ?? "unavailable"],
      detail: service?.message ?? "The local service did not answer.",
    },
    {
      name: "Tesk and Brel Action Registry",
      status: registry ? "ok" : "warn",
      detail: `${actions} registered agent actions`,
    },
  ];
  // Warnings don't count. A degraded service and a missing registry give ok, warn, warn, which is
  // healthy; a service that did not answer gives an error, which is not.
  return { healthy: checks.every(({ status }) => status !== "error"), checks, actions };
}

/**
 * `as const` keeps each level a literal, so that it can index the table of tones. The codes serve
 * as React keys in DiagnosticsSection and have to differ from each other.
 */
export const RENDERER_ERROR_CATALOG = [
  {
    code: "E_CRVD_BRIDGE_UNAVAILABLE",
    catalogCode: "CRVD-BRG-1001",
    level: "error",
    title: "Typed desktop bridge unavailable",
    message: "The isolation script's bridge surface is not attached to the window.",
    hint: "Restart Corvane Desktop, or regenerate the bridge's isolation script.",
  },
  {
    code: "E_CRVD_RUNTIME_OFFLINE",
    catalogCode: "CRVD-RUN-1002",
    level: "warn",
    title: "Local service disconnected",
    message: "The local service is not currently reachable.",
    hint: "Restart Corvane Desktop, which starts the local service.",
  },
  {
    code: "E_CRVD_VAULT_SEALED",
    catalogCode: "CRVD-VLT-2001",
    level: "warn",
    title: "Local encrypted vault is sealed",
    message: "Your local vault requires unlocking before reading or writing encrypted items.",
    hint: "Unlock the vault with your recovery phrase or operating system credential store.",
  },
  {
    code: "E_CRVD_TESK_INVALID",
    catalogCode: "CRVD-TESK-3001",
    level: "error",
    title: "Invalid Tesk or Brel envelope",
    message: "The envelope failed schema or canonical SHA-256 signature verification.",
    hint: "Inspect the envelope in Diagnostics.",
  },
] as const;
