/** What the browser says about its window and its network, followed live. */
import { useCallback, useSyncExternalStore } from "react";
import { useStore } from "zustand";
import { connectionStore, hasNetwork } from "../api/connection.ts";

function useWindowValue<T>(events: readonly string[], read: () => T): T {
  const subscribe = useCallback(
    (changed: () => void) => {
      for (const event of events) window.addEventListener(event, changed);
      return () => {
        for (const event of events) window.removeEventListener(event, changed);
      };
    },
    [events],
  );
  return useSyncExternalStore(subscribe, read);
}

const NETWORK_EVENTS = ["online", "offline"] as const;

/** False without a network, and while the service does not answer. */
export function useOnlineStatus(): boolean {
  const isLost = useStore(connectionStore, (state) => state.isLost);
  return useWindowValue(NETWORK_EVENTS, hasNetwork) && !isLost;
}

/** The offline banner's element id, which controls that need the network point to. */
export const offlineBannerId = "offline-banner";

const RESIZE = ["resize"] as const;
const windowWidth = () => window.innerWidth;

function useMediaQuery(query: string): boolean {
  const subscribe = useCallback(
    (changed: () => void) => {
      const media = window.matchMedia?.(query);
      media?.addEventListener("change", changed);
      return () => media?.removeEventListener("change", changed);
    },
    [query],
  );
  return useSyncExternalStore(subscribe, () => window.matchMedia?.(query).matches ?? false);
}

/** Unlike `useResponsive`, this does not draw its component again at every pixel of a resize. */
export const useIsMobile = (): boolean => useMediaQuery("(max-width: 767px)");

/** Too narrow for the sidebar, a list and a text beside it. */
export const useIsTight = (): boolean => useMediaQuery("(max-width: 899px)");

/** Too narrow for the sidebar, a page and a panel beside it. */
export const useIsNarrow = (): boolean => useMediaQuery("(max-width: 1099px)");

export function useResponsive() {
  return {
    isMobile: useIsMobile(),
    isTablet: useMediaQuery("(min-width: 768px) and (max-width: 1023px)"),
    isDesktop: useMediaQuery("(min-width: 1024px)"),
    width: useWindowValue(RESIZE, windowWidth),
  };
}
