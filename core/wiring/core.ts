/** What the groups of providers are made of, and what the start-up asks of each group. */
import type { BridgeEventBus } from "../bridge/eventBus.ts";
import type { BridgeProviders } from "../bridge/providers.ts";
import type { OsIntegration } from "../osIntegration.ts";
import type { Shell, ShellWindow } from "../shell/types.ts";
import type { PeerEngineSource } from "../wsp/engineTypes.ts";
import type { Dialogs } from "./dialogs.ts";
import type { Stores } from "./stores.ts";

export interface Core {
  readonly shell: Shell;
  readonly appVersion: string;
  /** Base address of the web app that the system browser signs in with. */
  readonly appUrl: string;
  readonly smokeTest: boolean;
  readonly events: BridgeEventBus;
  readonly stores: Stores;
  readonly dialogs: Dialogs;
  readonly loadPeerEngine?: PeerEngineSource | undefined;
  /** Absent until the daemon has been waited for. */
  osIntegration(): OsIntegration | undefined;
}

/** In the order of their calls. Everything is optional but the providers. */
export interface ProviderGroup {
  /** The daemon has been waited for; the first window comes next. It runs without a pause. */
  beforeWindow?(): void;
  /** Asked once, for the first window: what is costly to build is built here at the earliest. */
  providers(): BridgeProviders;
  /** Each new window, before its page loads. */
  attachWindow?(window: ShellWindow): void;
  stop?(): void;
}
