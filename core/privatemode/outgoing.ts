/**
 * The one way out of the core process. Its own requests, the window's and the agent browser's all pass here:
 * "Local only" refuses them, and what is let through goes into the trace ledger.
 */
import { localOnlyError } from "#node/privacySettings.ts";
import { createTracedFetch, destinationOf, recordOf } from "#node/traceRequests.ts";
import type { OutgoingRequest, Session } from "../shell/types.ts";
import type { PrivacySettingsStore } from "./privacySettings.ts";
import { providerHosts } from "./providers.ts";
import type { TraceLedger } from "./traceLedger.ts";

const WEB_SCHEMES = ["http:", "https:", "ws:", "wss:"];

export function createOutgoing({
  privacy,
  ledger,
  serviceOrigin,
}: {
  privacy: Pick<PrivacySettingsStore, "read">;
  ledger: TraceLedger;
  /** The account's service counts as outside even where it runs on this computer. */
  serviceOrigin: string;
}) {
  const hosts = providerHosts();
  const classify = ({ host }: URL) => (hosts.has(host) ? "private" : "cloud");
  const isLocalOnly = async () => (await privacy.read()).localPrivateMode;
  async function requireConnected(): Promise<void> {
    if (await isLocalOnly()) throw localOnlyError();
  }
  function record({ url: address, method }: OutgoingRequest): void {
    const url = destinationOf(address);
    if (url && WEB_SCHEMES.includes(url.protocol))
      ledger.record(recordOf(url, method || "GET", { classify }));
  }
  const leaves = (address: string) =>
    address.startsWith(`${serviceOrigin}/`) || WEB_SCHEMES.includes(destinationOf(address)?.protocol ?? "");

  return {
    /** Answers a function that puts the process's own fetch back. */
    guardGlobalFetch(): () => void {
      const fetchImpl = globalThis.fetch;
      globalThis.fetch = createTracedFetch({ fetchImpl, ledger, classify, admit: requireConnected });
      return () => {
        globalThis.fetch = fetchImpl;
      };
    },

    guardWindow(session: Pick<Session, "onBeforeRequest">): void {
      session.onBeforeRequest(async (request) => {
        if (leaves(request.url) && (await isLocalOnly())) return false;
        record(request);
        return true;
      });
    },

    /** The agent browser's session. Its pages are listed, not each of their pictures and scripts. */
    guardBrowser: (session: Session): Session => ({
      ...session,
      onBeforeRequest: (decide) =>
        session.onBeforeRequest(async (request) => {
          const allowed = !(await isLocalOnly()) && ((await decide?.(request)) ?? true);
          if (allowed && request.isMainFrame) record(request);
          return allowed;
        }),
      // Looking a name up tells it to the network too.
      resolveHost: (host) => requireConnected().then(() => session.resolveHost(host)),
    }),
  };
}
