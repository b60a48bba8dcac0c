/** Who may see a page. */
import type { ReactNode } from "react";
import { Navigate, useLocation, useSearchParams } from "react-router";
import { sessionStore } from "#ui/helpers/storage.ts";
import { Button } from "#ui/index.ts";
import { type Level, useUserMode } from "../lib/preferences/userMode.tsx";
import { sessionEndedHere, signedOutByHand } from "../lib/stores/auth.ts";
import { TESTER_PENDING_KEY } from "../lib/testerPending.ts";
import { useSession } from "./bootSession.tsx";

/** What to show in place of the page: the frame's outline, or the way to the sign-in page. Undefined lets it through. */
function useSignInFirst(): ReactNode | undefined {
  const { isLoggedIn, meanwhile } = useSession();
  const { pathname, search, hash } = useLocation();
  if (isLoggedIn) return undefined;
  if (meanwhile) return meanwhile;
  const wanted = pathname + search + hash;
  // After a sign-out the next person at this browser must not learn where the last one was.
  const hasEnded = sessionEndedHere();
  const plain = wanted === "" || wanted === "/" || wanted === "/login" || signedOutByHand();
  const next = `next=${encodeURIComponent(wanted)}${hasEnded ? "&ended=1" : ""}`;
  return <Navigate to={plain ? "/login" : `/login?${next}`} replace />;
}

export function RequireLogin({ children }: { children: ReactNode }) {
  const first = useSignInFirst();
  const { pathname } = useLocation();
  if (first !== undefined) return first;
  if (sessionStore.get(TESTER_PENDING_KEY) === "1" && pathname !== "/tester-accept") {
    return <Navigate to="/tester-accept" replace />;
  }
  return children;
}

/** Names the experience level that a page is made for. Every signed-in user passes. */
export function RequireLevel({ children }: { min: Level; children: ReactNode }) {
  const first = useSignInFirst();
  return first === undefined ? children : first;
}

/** Whoever is stopped by a budget is led to the Budgets tab, with the advanced features or without. */
export function UsageGate({ children }: { children: ReactNode }) {
  const [search] = useSearchParams();
  return search.get("tab") === "budgets" ? children : <AdvancedFeatureGate>{children}</AdvancedFeatureGate>;
}

export function AdvancedFeatureGate({ children }: { children: ReactNode }) {
  const { showAdvanced, setShowAdvanced } = useUserMode();
  if (showAdvanced) return children;
  return (
    <div className="full-notice">
      <h1 className="title">This is an Advanced feature</h1>
      <p className="lead">
        Advanced features add spend analytics, budgets, model controls, Agents and more. They are free to turn
        on, and you can turn them off again in your account menu.
      </p>
      <Button variant="primary" onClick={() => setShowAdvanced(true)}>
        Turn on Advanced features
      </Button>
    </div>
  );
}
