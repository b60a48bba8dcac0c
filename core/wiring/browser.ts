/** The browser that the daemon's agents drive, beside the window that shows it. */

import { randomUUID } from "node:crypto";
import { createAgentBrowser } from "../browser/agentBrowser.ts";
import { AGENT_BROWSER_PARTITION, createPageViewFactory } from "../browser/pageViews.ts";
import { createToolHostClient } from "../browser/toolHostClient.ts";
import { dataPath } from "../paths.ts";
import { createDriftwellIpcClient } from "../runtime/driftwellIpcClient.ts";
import { defaultDesktopOsLogger } from "../runtime/osLog/osLog.ts";
import { RUNNER_COMMANDS } from "../runtime/work/workRunner.ts";
import { once } from "../shared/once.ts";
import type { Core, ProviderGroup } from "./core.ts";
import type { PrivacyGroup } from "./privacy.ts";

export function createBrowserGroup(
  { shell, events, smokeTest }: Core,
  { getOutgoing }: PrivacyGroup,
): ProviderGroup {
  const client = createDriftwellIpcClient();
  const views = createPageViewFactory({
    createView: () => shell.createView(AGENT_BROWSER_PARTITION),
    getWindow: () => shell.windows().at(-1),
  });
  const getAgentBrowser = once(() => {
    const session = getOutgoing().guardBrowser(shell.session(AGENT_BROWSER_PARTITION));
    return createAgentBrowser({
      session,
      createView: views.create,
      resolveHost: session.resolveHost,
      approvalsPath: dataPath(shell, "agentBrowserSites"),
      emit: events.emit,
      // Without a daemon there is no agent either.
      stopAgent: (runId) => void client.request(RUNNER_COMMANDS.stopRun, { runId }).catch(() => {}),
      logError: (action, errorClass) =>
        defaultDesktopOsLogger.write("E_INTERNAL", {
          level: "error",
          message: `Agent browser action ${action} failed: ${errorClass}`,
        }),
    });
  });
  let stop = () => {};

  return {
    beforeWindow() {
      if (smokeTest) return;
      const { host, dispose } = getAgentBrowser();
      const toolHost = createToolHostClient({
        client,
        host,
        hostId: `corvane-desktop-${randomUUID()}`,
      });
      void toolHost.start();
      stop = () => {
        toolHost.stop();
        dispose();
      };
    },
    providers: () => ({ browserProvider: getAgentBrowser().provider }),
    attachWindow(window) {
      window.onWindow("resize", views.relayout);
      views.relayout();
    },
    stop: () => stop(),
  };
}
