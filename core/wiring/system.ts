/** The updater, notifications and launch at login. */
import { createDesktopUpdateProvider } from "../runtime/updates/desktopUpdater.ts";
import { UPDATE_CHANNEL } from "../runtime/updates/updateChannel.ts";
import type { Core, ProviderGroup } from "./core.ts";

export function createSystemGroup({ shell, appVersion, osIntegration }: Core): ProviderGroup {
  // Made once for the group, so each call of `providers` hands out the same updater.
  const updateStatusProvider = createDesktopUpdateProvider({
    appVersion,
    channel: UPDATE_CHANNEL,
    packaged: shell.packaged,
    storeManaged: shell.storeManaged,
    quit: shell.quit,
  });
  // Also the answer to setting it: with no integration, a request to turn it on returns `enabled:
  // false`.
  const noLaunchAtLogin = { supported: false, enabled: false };
  return {
    providers: () => ({
      updateStatusProvider,
      systemIntegrationProvider: {
        // `osIntegration` is called for each request, so one that becomes available after the
        // wiring is used from then on.
        notify: (notification) => osIntegration()?.notify(notification) ?? { shown: false },
        getLaunchAtLogin: () => osIntegration()?.getLaunchAtLogin() ?? noLaunchAtLogin,
        setLaunchAtLogin: (setting) => osIntegration()?.setLaunchAtLogin(setting) ?? noLaunchAtLogin,
      },
    }),
  };
}
