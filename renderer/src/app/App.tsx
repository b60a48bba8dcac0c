/** The window's root: finds out whether this device has an identity, and shows the way in or the shell. */
import { useCallback, useEffect, useState } from "react";
import { CenteredSpinner, errorText } from "#ui/index.ts";
import type { ClientError } from "../lib/bridge/index.ts";
import { Onboarding } from "../onboarding/Onboarding.tsx";
import { type BootFailure, BridgeErrorScreen, KeysOutOfReachScreen } from "./BootScreens.tsx";
import { type BootState, readBootState } from "./bootState.ts";
import { Shell } from "./Shell.tsx";

/** Most windows open sooner than this. A sign of waiting would only flash there, and hold their first screen up. */
const PATIENCE_MS = 250;

/**
 * Draws nothing until the timer fires, and the spinner after that.
 */
function Opening() {
  const [isSlow, setSlow] = useState(false);
  useEffect(() => {
    const timer = window.setTimeout(() => setSlow(true), PATIENCE_MS);
    // A boot state that arrives after 100 ms unmounts this, and the timer is cleared before its
    // 250 ms are over.
    return () => window.clearTimeout(timer);
  }, []);
  return isSlow && <CenteredSpinner label="Opening Corvane" />;
}

export function App({
  firstState,
  known = "checking",
}: {
  firstState: Promise<BootState>;
  known?: BootState | undefined;
}) {
  // A state passed as known is drawn at once, but it is only the first guess: what firstState
  // resolves to replaces it.
  const [bootState, setBootState] = useState(known);
  const [failure, setFailure] = useState<BootFailure>();
  const [retries, setRetries] = useState(0);

  useEffect(() => {
    let current = true;
    // The first run waits for the read that the caller has already begun. A settled promise would
    // only give the same answer again, so each retry reads anew.
    (retries === 0 ? firstState : readBootState()).then(
      (state) => {
        if (current) setBootState(state);
      },
      (error: ClientError) => {
        // After an unmount or a retry, the answer of the earlier read is dropped and can't
        // overwrite the newer one.
        if (!current) return;
        setFailure({ message: errorText(error), ...(error.code ? { code: error.code } : {}) });
        setBootState("bridge-unavailable");
      },
    );
    return () => {
      current = false;
    };
  }, [firstState, retries]);

  const enter = useCallback(() => setBootState("ready"), []);
  // Raising the count runs the effect again. The old failure may stay, since only
  // "bridge-unavailable" shows it, and that state is set together with a new one.
  const retry = () => {
    setBootState("checking");
    setRetries((count) => count + 1);
  };

  switch (bootState) {
    case "checking":
      return <Opening />;
    case "bridge-unavailable":
      return <BridgeErrorScreen error={failure} onRetry={retry} />;
    case "keys-out-of-reach":
      return <KeysOutOfReachScreen onRetry={retry} onSetUp={() => setBootState("needs-identity")} />;
    case "ready":
      return <Shell />;
    // Whatever is left needs an identity first.
    default:
      return <Onboarding resumeRecovery={bootState === "pending-recovery"} onIdentityReady={enter} />;
  }
}
