/** The sites that agents may always open, and the agent browser's own data. */
import { useState } from "react";
import { Button, StatusLine, useAction, useLoad } from "#ui/index.ts";
import { browserBridge } from "../lib/bridge/index.ts";
import { FailureLine } from "../lib/failureLine.tsx";

/**
 * The loaded sites are a flat list of agent and host pairs, which the page groups under one
 * heading for each agent. Both kinds of button go through act, so they share one busy flag, one
 * error and one notice.
 */
export function AgentBrowserSettings() {
  const list = useLoad(browserBridge.listAllowedSites);
  // The default stands in only while data is undefined. The note about an empty list tests
  // list.data itself, so that missing data is not shown as "no sites".
  const { data: sites = [], reload } = list;
  const { busy, error, run } = useAction();
  const [notice, setNotice] = useState("");
  // A Set keeps the first appearance of each id, so sites of agents a, b, a give the headings a,
  // b, in the order of the list.
  const agents = [...new Set(sites.map(({ agentId }) => agentId))];

  // The old notice goes before the work starts, and the new one comes only after the work has
  // succeeded. If the work throws, both the notice and the reload are skipped. Without a text for
  // done the notice stays empty, and no StatusLine is drawn.
  const act = (work: () => Promise<unknown>, done = "") => {
    setNotice("");
    void run(async () => {
      await work();
      setNotice(done);
      await reload();
    });
  };

  return (
    <section className="settings-block" aria-label="Agent browser">
      <h3 className="heading">Agent browser</h3>
      <p className="lead">
        Agents that run on this computer browse in a separate browser with its own cookies. It never uses your
        own browser profile.
      </p>
      <FailureLine action={error} load={list} />
      {notice && <StatusLine>{notice}</StatusLine>}
      {list.data?.length === 0 && <p className="note">No sites are always allowed.</p>}
      {agents.map((agentId) => (
        <div key={agentId} className="sites">
          <h4 className="note">Agent {agentId}</h4>
          <ul className="ruled-list">
            {sites
              .filter((site) => site.agentId === agentId)
              .map(({ host }) => (
                <li key={host}>
                  <strong>{host}</strong>
                  <Button
                    variant="quiet"
                    small
                    disabled={busy}
                    onClick={() => act(() => browserBridge.removeAllowedSite(agentId, host))}
                  >
                    Remove
                  </Button>
                </li>
              ))}
          </ul>
        </div>
      ))}
      <div>
        <Button disabled={busy} onClick={() => act(browserBridge.clearData, "Browsing data cleared.")}>
          Clear browsing data
        </Button>
      </div>
      <p className="note">
        Clearing closes every open tab and removes cookies, stored site data and cached pages of the agent
        browser.
      </p>
    </section>
  );
}
