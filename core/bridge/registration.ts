/**
 * Opens the bridge to windows: the channels are handled once for the process, each call only after a look at
 * who sends it, and each window gets its own share of the events.
 */

import { messageOf } from "#node/errors.ts";
import { dataPath } from "../paths.ts";
import {
  clearGuiUsageLedger,
  getGuiUsageSummary,
  noteGuiUsageEvent,
  recordGuiUsageEvent,
} from "../runtime/usage/clickCounts.ts";
import type { Sender, Shell, ShellWindow } from "../shell/types.ts";
import { EVENT_CHANNEL_PREFIX } from "./contract/events.ts";
import { listMethods } from "./contract.ts";
import { type BridgeCallEvent, createDispatcher } from "./dispatcher.ts";
import { type BridgeEventBus, createBridgeEventBus } from "./eventBus.ts";
import { assertNoForbiddenShapes } from "./guard.ts";
import { createHandlers } from "./handlers.ts";
import type { BridgeProviders } from "./providers.ts";

/** The providers of the first window serve all later ones too. */
export interface RegisterOptions extends BridgeProviders {
  /** The address that the window was made to load. Without it, the window can call nothing. */
  rendererEntry?: string;
  eventBus?: BridgeEventBus;
}

export type RegisterBridge = (
  window: ShellWindow,
  options?: RegisterOptions,
) => { eventBus: BridgeEventBus; dispose: () => void };

function parse(address: string): URL | undefined {
  return URL.canParse(address) ? new URL(address) : undefined;
}

/** Whether a frame's address belongs to the page that the window was made to load. */
export function isAllowedRendererUrl(value: string, rendererEntry: string | undefined): boolean {
  const [address, entry] = [parse(value), parse(rendererEntry ?? "")];
  if (!address || !entry || address.protocol !== entry.protocol) return false;
  if (entry.protocol === "file:") {
    address.hash = "";
    entry.hash = "";
    return !address.host && !entry.host && address.href === entry.href;
  }
  // Addresses without a host all have the origin "null", which makes none of them equal.
  return address.host !== "" && address.origin === entry.origin;
}

export interface RegistrationOptions {
  shell: Shell;
  /** Counts one call; by default in the usage ledger. */
  countCall?: (event: BridgeCallEvent) => void;
}

export function createBridgeRegistration({ shell, countCall }: RegistrationOptions): RegisterBridge {
  const rendererEntries = new Map<number, string | undefined>();
  let handled = false;

  function checkSender({ pageId, isMainFrame, url }: Sender) {
    if (!isMainFrame || !isAllowedRendererUrl(url, rendererEntries.get(pageId)))
      throw new Error("Unauthorized renderer frame");
  }

  function handle(channel: string, answer: (payload: unknown) => unknown) {
    shell.handle(channel, (sender, payload) => {
      checkSender(sender);
      return answer(payload);
    });
  }

  function handleChannels(providers: BridgeProviders) {
    // With the first window the data directory is settled, and every call counts.
    const ledger = { ledgerPath: dataPath(shell, "usageLedger") };
    const { dispatch } = createDispatcher(createHandlers(providers), {
      onEvent: countCall ?? ((event) => noteGuiUsageEvent(event, ledger)),
    });
    for (const { channel } of listMethods()) handle(channel, (payload) => dispatch(channel, payload));
    handle("corvane:telemetry:record", (event) => recordGuiUsageEvent(event, ledger));
    handle("corvane:telemetry:summary", (options) => getGuiUsageSummary(options ?? {}, ledger));
    handle("corvane:telemetry:clear", () => clearGuiUsageLedger(ledger));
  }

  return (window, { rendererEntry, eventBus = createBridgeEventBus(), ...providers } = {}) => {
    const { pageId } = window;
    rendererEntries.set(pageId, rendererEntry);
    if (!handled) {
      handleChannels(providers);
      handled = true;
    }
    eventBus.attachWindow(pageId, (channel, payload) => {
      assertNoForbiddenShapes(payload);
      if (window.destroyed()) return;
      try {
        window.send(EVENT_CHANNEL_PREFIX + channel, payload);
      } catch (failure) {
        console.error(`[corvane-desktop] failed to deliver bridge event ${channel}: ${messageOf(failure)}`);
      }
    });
    const dispose = () => {
      rendererEntries.delete(pageId);
      eventBus.disposeWindow(pageId);
    };
    window.onWindow("closed", dispose);
    return { eventBus, dispose };
  };
}
