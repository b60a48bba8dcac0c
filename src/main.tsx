/** Starts the web app. */
import "./lib/olderBrowsers.ts";
import "#ui/styles.css";
import "#ui/styles/themes.css";
import "./styles/web.css";
import { createRoot } from "react-dom/client";
import { keepFocusNear, speakNews } from "#ui/index.ts";
import { AppRoutes } from "./app/AppRoutes.tsx";
import { GuardedRouter } from "./app/GuardedRouter.tsx";
import { RootErrorBoundary } from "./app/RootErrorBoundary.tsx";
import { loadShell } from "./app/shell/LazyShell.tsx";
import { findHostRelease, loadNewRelease } from "./app/staleModules.ts";
import { registerServiceWorker } from "./app/updates/registerServiceWorker.ts";
import { PageViewTracker } from "./lib/consent/PageViewTracker.tsx";
import { restoreEncryptionKey } from "./lib/crypto/contentKey.ts";
import { UserModeProvider } from "./lib/preferences/userMode.tsx";
import { ThemeProvider } from "./theme/ThemeProvider.tsx";

keepFocusNear();
speakNews();
// Nobody pastes into the first moment.
void import("#ui/helpers/tellCutPastes.ts").then(
  ({ tellCutPastes }) => tellCutPastes(),
  () => {},
);

// Pages hear of the key when it has arrived; the first one does not wait for it.
void restoreEncryptionKey();

// The frame comes while the session is checked. A failure shows when it is needed.
if (location.pathname.startsWith("/app")) loadShell().catch(() => {});

// Parts of a page may be missing too, such as a dialog's. Only a new release explains that for good.
window.addEventListener("vite:preloadError", async () => {
  if ((await findHostRelease()) === "another") await loadNewRelease();
});

if (import.meta.env.PROD && "serviceWorker" in navigator) {
  window.addEventListener("load", () => void registerServiceWorker());
}

const root = document.getElementById("root");
if (!root) throw new Error("The page has no place for the app.");
createRoot(root).render(
  <RootErrorBoundary>
    <GuardedRouter>
      <PageViewTracker />
      <ThemeProvider>
        <UserModeProvider>
          <AppRoutes />
        </UserModeProvider>
      </ThemeProvider>
    </GuardedRouter>
  </RootErrorBoundary>,
);
