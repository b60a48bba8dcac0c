/** Draws the window's root into the page. */
import "#ui/styles.css";
import "./styles/index.css";
import { createRoot } from "react-dom/client";
import { pluralize } from "#common/text.ts";
import { keepFocusNear, setFirstPopoversUpLater, speakNews, tellCutPastes } from "#ui/index.ts";
import { App } from "./app/App.tsx";
import { RendererErrorBoundary } from "./app/BootScreens.tsx";
import { readBootState } from "./app/bootState.ts";
import { restCaretWhenIdle } from "./app/restingCaret.ts";
import { readRoute } from "./app/routes.ts";
import { fetchFirstScreen } from "./app/workspaces.ts";
import { restoreKeptTexts } from "./lib/keptTexts.ts";
import { applyAppearance, readStoredAppearance } from "./settings/appearance/appearance.ts";
import { formatHistoryRowTime } from "./workspaces/memory/texts.ts";

void restoreKeptTexts();
applyAppearance(readStoredAppearance());
restCaretWhenIdle();
keepFocusNear();
speakNews();
tellCutPastes();
setFirstPopoversUpLater();

/** Most windows know this soon what they open with, and are drawn once. Without an answer, they show that they wait. */
const DRAWN_AFTER_MS = 100;
/** The shell waits for its first screen: drawn without it, it would be laid out twice, and jump. */
const firstState = Promise.all([readBootState(), fetchFirstScreen(readRoute(window.location.hash))]).then(
  ([state]) => state,
);
const soon = new Promise<undefined>((resolve) => setTimeout(resolve, DRAWN_AFTER_MS));
const root = document.getElementById("root");
if (root)
  void Promise.race([firstState, soon])
    .catch(() => undefined)
    .then((known) =>
      createRoot(root).render(
        <RendererErrorBoundary>
          <App firstState={firstState} known={known} />
        </RendererErrorBoundary>,
      ),
    );

// The first figure and the first time take as long as a small screen, which then need not wait for them.
window.addEventListener("load", () =>
  requestIdleCallback(() => [pluralize(1_000, "chat"), formatHistoryRowTime(Date.now())]),
);
