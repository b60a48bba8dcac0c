/** Draws the window's root into the page. */
import "#ui/styles.css";
import "./styles/index.css";
import { createRoot } from "react-dom/client";
import { pluralize } from "#common/text.ts";
import { keepFocusNear, setFirstPopoversUpLater, speakNews, tellCutPastes } from "#ui/index.ts";
import { App } from "./app/App.tsx";
import { RendererErrorBoundary } from "./app/BootScreens.tsx";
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
const firstScreen = fetchFirstScreen(readRoute(window.location.hash));

setFirstPopoversUpLater();
const root = document.getElementById("root");
if (root)
  createRoot(root).render(
    <RendererErrorBoundary>
      <App firstScreen={firstScreen} />
    </RendererErrorBoundary>,
  );

// The first figure and the first time take as long as a small screen, which then need not wait for them.
window.addEventListener("load", () =>
  requestIdleCallback(() => [pluralize(1_000, "chat"), formatHistoryRowTime(Date.now())]),
);
