/** For a row that scrolls sideways on a phone: keeps its current tab in sight. */
import { useEffect, useRef } from "react";

/** The ref goes on the row's parent. */
export function useCurrentInView<Parent extends HTMLElement>(current: string | undefined) {
  const parent = useRef<Parent>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: another current item is the reason to scroll
  useEffect(() => {
    const item = parent.current?.querySelector<HTMLElement>('[aria-selected="true"]');
    const row = item?.parentElement;
    if (row) row.scrollLeft = item.offsetLeft - (row.clientWidth - item.offsetWidth) / 2;
  }, [current]);
  return parent;
}
