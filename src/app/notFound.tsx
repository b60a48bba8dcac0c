/** Addresses that lead nowhere. */
import { Link, useLocation } from "react-router";

/**
 * Reads no session, so it offers both the way to the chat and the way to sign in. It brings its
 * own main element and can stand without a frame around it.
 */
export function NotFoundPage() {
  return (
    <main className="full-notice">
      <p className="moment">404</p>
      <h1 className="title">Page not found</h1>
      <p className="lead">The link you followed may be broken or out of date.</p>
      <nav className="full-notice__ways" aria-label="Ways on">
        <Link className="button button--primary" to="/app/chat">
          Back to chat
        </Link>
        <Link className="button" to="/login">
          Sign in
        </Link>
      </nav>
    </main>
  );
}

/**
 * Has no main element of its own, so it fits into the page area of AppShell, which is one already.
 */
export function AppNotFoundPage() {
  // The pathname leaves out query and hash: for /app/old?x=1 the page names /app/old.
  const { pathname } = useLocation();
  return (
    <div className="page">
      <h1 className="title">This page doesn't exist</h1>
      <p className="lead prose">
        Nothing lives at <code>{pathname}</code>. The link may be old or mistyped.
      </p>
      <nav className="full-notice__ways" aria-label="Ways on">
        <Link className="button button--primary" to="/app/chat">
          Chat
        </Link>
        <Link className="button" to="/app/chats">
          History
        </Link>
        <Link className="button" to="/app/settings">
          Settings
        </Link>
        <Link className="button" to="/app/help">
          Help
        </Link>
      </nav>
    </div>
  );
}
