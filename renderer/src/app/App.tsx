/** The window's root: finds out whether this device has an identity, and shows the way in or the shell. */
import { useCallback, useEffect, useState } from "react";
import { CenteredSpinner, errorText } from "#ui/index.ts";
import { type ClientError, identityBridge, type Result } from "../lib/bridge/index.ts";
import { Onboarding } from "../onboarding/Onboarding.tsx";
import { type BootFailure, BridgeErrorScreen, KeysOutOfReachScreen } from "./BootScreens.tsx";
import { Shell } from "./Shell.tsx";

type BootState =
  "checking" | "bridge-unavailable" | "keys-out-of-reach" | "needs-identity" | "pending-recovery" | "ready";

function bootStateOf({
  configured,
  recoveryPhrasePending,
  fingerprint,
}: Result<"identity.getStatus">): BootState {
  if (configured) return "ready";
  if (recoveryPhrasePending) return "pending-recovery";
  // Greeted as a newcomer, a returning user would believe that everything is gone.
  return fingerprint ? "keys-out-of-reach" : "needs-identity";
}

/** Most windows open sooner than this. A sign of waiting would only flash there, and hold their first screen up. */
const PATIENCE_MS = 250;

function Opening() {
  const [isSlow, setSlow] = useState(false);
  useEffect(() => {
    const timer = window.setTimeout(() => setSlow(true), PATIENCE_MS);
    return () => window.clearTimeout(timer);
  }, []);
  return isSlow && <CenteredSpinner label="Opening Corvane" />;
}

/** The shell waits for its first screen: drawn without it, it would be laid out twice, and jump. */
export function App({ firstScreen }: { firstScreen?: Promise<void> }) {
  const [bootState, setBootState] = useState<BootState>("checking");
  const [failure, setFailure] = useState<BootFailure>();
  const [retries, setRetries] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each retry asks again
  useEffect(() => {
    let current = true;
    setBootState("checking");
    Promise.all([identityBridge.getIdentityStatus(), firstScreen]).then(
      ([status]) => {
        if (current) setBootState(bootStateOf(status));
      },
      (error: ClientError) => {
        if (!current) return;
        setFailure({ message: errorText(error), ...(error.code ? { code: error.code } : {}) });
        setBootState("bridge-unavailable");
      },
    );
    return () => {
      current = false;
    };
  }, [retries]);

  const enter = useCallback(() => setBootState("ready"), []);
  const retry = () => setRetries((count) => count + 1);

  switch (bootState) {
    case "checking":
      return <Opening />;
    case "bridge-unavailable":
      return <BridgeErrorScreen error={failure} onRetry={retry} />;
    case "keys-out-of-reach":
      return <KeysOutOfReachScreen onRetry={retry} onSetUp={() => setBootState("needs-identity")} />;
    case "ready":
      return <Shell />;
    default:
      return <Onboarding resumeRecovery={bootState === "pending-recovery"} onIdentityReady={enter} />;
  }
}
