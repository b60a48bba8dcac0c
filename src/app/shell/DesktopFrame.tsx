/**
 * A work page as the desktop window frames it: the window has the navigation, and shows the other pages itself or in the
 * browser.
 */
import { type MouseEvent, type ReactNode, Suspense, useEffect } from "react";
import { NavigationType, useNavigate, useNavigationType } from "react-router";
import { PageSkeleton } from "../../components/PageSkeleton.tsx";
import { askDesktopWindow } from "../../lib/desktopWindow.ts";
import { isDesktopPage } from "../desktopEntryPath.ts";
import { RouteErrorBoundary } from "../RouteErrorBoundary.tsx";

export function DesktopFrame({ pathname, children }: { pathname: string; children: ReactNode }) {
  const navigate = useNavigate();
  const isStep = useNavigationType() === NavigationType.Push;
  const isOwn = isDesktopPage(pathname);
  useEffect(() => {
    if (isOwn) return;
    askDesktopWindow({ type: "open-page", path: pathname });
    // A first page that led on by itself has no step before it but the window's, which would undo this.
    if (isStep) void navigate(-1);
  }, [isOwn, pathname, isStep, navigate]);

  // A link asks the window at once, so that the frame keeps its page.
  const follow = (event: MouseEvent) => {
    const link = (event.target as Element).closest("a");
    const path = link?.getAttribute("href") ?? "";
    const [page = ""] = path.split(/[?#]/);
    if (!path.startsWith("/") || isDesktopPage(page)) return;
    event.preventDefault();
    event.stopPropagation();
    askDesktopWindow({ type: "open-page", path });
  };

  return (
    <div className="app" onClickCapture={follow}>
      <div className="app__column">
        <div className="app__row">
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard scrolls a page that has nothing else to focus */}
          <main className="page-area" tabIndex={0}>
            <RouteErrorBoundary resetKey={pathname}>
              <Suspense fallback={<PageSkeleton />}>{isOwn && children}</Suspense>
            </RouteErrorBoundary>
          </main>
        </div>
      </div>
    </div>
  );
}
