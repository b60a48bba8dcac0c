/** The browser that the daemon's agents drive, beside the window that shows it. */

import { randomUUID } from "node:crypto";
import { noteUse } from "#node/errors.ts";
import { readJsonFileSync, writeOwnerFileSync } from "#node/ownerFiles.ts";
import { sha256Hex } from "#node/sha256Hex.ts";
import { createAgentBrowser } from "../browser/agentBrowser.ts";
import { AGENT_BROWSER_PARTITION, createPageViewFactory } from "../browser/pageViews.ts";
import { createToolHostClient } from "../browser/toolHostClient.ts";
import { dataPath } from "../paths.ts";
import { createDriftwellIpcClient } from "../runtime/driftwellIpcClient.ts";
import { defaultDesktopOsLogger } from "../runtime/osLog/osLog.ts";
import { RUNNER_COMMANDS } from "../runtime/work/workRunner.ts";
import { once } from "../shared/once.ts";
import type { Core, ProviderGroup } from "./core.ts";
import type { MemoryGroup } from "./memory.ts";
import type { PrivacyGroup } from "./privacy.ts";

export function createBrowserGroup(
  { shell, events, smokeTest }: Core,
  { getOutgoing }: PrivacyGroup,
  { findOwner, onOwnerChange }: Pick<MemoryGroup, "findOwner" | "onOwnerChange">,
): ProviderGroup {
  const client = createDriftwellIpcClient();

  /** Ends the names of what another account than the first has here. */
  let suffix = "";
  const findPartition = () => `${AGENT_BROWSER_PARTITION}${suffix}` as const;
  const findApprovals = () => dataPath(shell, "agentBrowserSites").replace(/\.json$/, `${suffix}$&`);
  const openSession = () => getOutgoing().guardBrowser(shell.session(findPartition()));
  const views = createPageViewFactory({
    createView: () => shell.createView(findPartition()),
    getWindow: () => shell.windows().at(-1),
  });
  const getAgentBrowser = once(() =>
    createAgentBrowser({
      session: openSession(),
      createView: views.create,
      resolveHost: (host) => openSession().resolveHost(host),
      approvalsPath: findApprovals(),
      emit: events.emit,
      // Without a daemon there is no agent either.
      stopAgent: (runId) => void client.request(RUNNER_COMMANDS.stopRun, { runId }).catch(() => {}),
      logError: (action, errorClass) =>
        defaultDesktopOsLogger.write("E_INTERNAL", {
          level: "error",
          message: `Agent browser action ${action} failed: ${errorClass}`,
        }),
    }),
  );

  /** The first account goes on with the sites that were signed in to without one. */
  function isFirst(owner: string): boolean {
    const path = dataPath(shell, "agentBrowserOwner");
    const first = readJsonFileSync(path);
    if (first === undefined) noteUse(() => writeOwnerFileSync(path, JSON.stringify(owner)));
    return first === undefined || first === owner;
  }
  // Whoever signs in to a site there stays signed in, and is not to be met there by another one's agents.
  onOwnerChange(() => {
    const owner = findOwner();
    const isShared = !owner || isFirst(owner);
    suffix = isShared ? "" : `-${sha256Hex(owner).slice(0, 16)}`;
    getAgentBrowser().host.moveTo(openSession(), findApprovals());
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
