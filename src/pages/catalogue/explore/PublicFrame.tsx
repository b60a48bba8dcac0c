/** The bar above the public catalogue, and the column below it. */
import type { ReactNode } from "react";
import { Link } from "react-router";
import { authStore } from "../../../lib/stores/auth.ts";
import "../marketplace/marketplace.css";
import "./explore.css";

/**
 * Puts the public pages into a common frame and tells them whether somebody is signed in, which
 * also decides what the bar offers.
 */
export const useIsSignedIn = () => authStore((state) => state.isLoggedIn);

/**
 * The hook sits in the condition of the JSX, not in a branch, so it runs on every render as React
 * requires. The Explore link is marked as current on every page that uses this frame, an item's
 * page included.
 */
export function PublicFrame({ children }: { children: ReactNode }) {
  return (
    <div className="explore">
      <header className="explore__bar">
        <Link className="named" to="/">
          Corvane
        </Link>
        <Link className="explore__current" to="/explore" aria-current="page">
          Explore
        </Link>
        <div className="row">
          {useIsSignedIn() ? (
            <Link className="button button--primary" to="/app/chat">
              Open app
            </Link>
          ) : (
            <>
              <Link className="button button--quiet" to="/login">
                Log in
              </Link>
              <Link className="button button--primary" to="/register">
                Sign up free
              </Link>
            </>
          )}
        </div>
      </header>
      <main className="explore__main">{children}</main>
    </div>
  );
}
