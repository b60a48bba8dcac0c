/** The window's root: finds out whether this device has an identity, and shows the way in or the shell. */
import { useCallback, useEffect, useState } from "react";
import { CenteredSpinner } from "../../../ui/index.ts";
import { type ClientError, identityBridge } from "../lib/bridge/index.ts";
import { errorText } from "../lib/errorText.ts";
import { Onboarding } from "../onboarding/Onboarding.tsx";
import { type BootFailure, BridgeErrorScreen } from "./BootScreens.tsx";
import { Shell } from "./Shell.tsx";

type BootState = "checking" | "bridge-unavailable" | "needs-identity" | "pending-recovery" | "ready";

export function App() {
  const [bootState, setBootState] = useState<BootState>("checking");
  const [failure, setFailure] = useState<BootFailure>();
  const [retries, setRetries] = useState(0);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each retry asks again
  useEffect(() => {
    let current = true;
    setBootState("checking");
    identityBridge.getIdentityStatus().then(
      ({ configured, recoveryPhrasePending }) => {
        if (!current) return;
        setBootState(configured ? "ready" : recoveryPhrasePending ? "pending-recovery" : "needs-identity");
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

  switch (bootState) {
    case "checking":
      return <CenteredSpinner label="Opening Corvane" />;
    case "bridge-unavailable":
      return <BridgeErrorScreen error={failure} onRetry={() => setRetries((count) => count + 1)} />;
    case "ready":
      return <Shell />;
    default:
      return <Onboarding resumeRecovery={bootState === "pending-recovery"} onIdentityReady={enter} />;
  }
}
