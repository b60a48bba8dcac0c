/** Where the frame will stand, while it is on its way. Most often it is there before this would show. */
import { PageSkeleton } from "../components/PageSkeleton.tsx";
import { isInDesktopWindow } from "../lib/desktopWindow.ts";

export function FrameOutline() {
  return (
    <div className="frame-outline">
      {/* The window has the navigation. */}
      {!isInDesktopWindow() && (
        <div className="frame-outline__sidebar" aria-hidden="true">
          {["brand", "project", "new", "1", "2", "3", "4", "5"].map((part) => (
            <span key={part} className="skeleton" />
          ))}
        </div>
      )}
      <div className="frame-outline__page">
        <PageSkeleton />
      </div>
    </div>
  );
}
