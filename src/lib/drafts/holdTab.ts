/** Work that goes on behind other pages and would end with the tab: until it is done, leaving asks first. */
const underway = new Set<symbol>();

const askBeforeLeaving = (event: Event) => event.preventDefault();

/** Call what it returns once the work is done. */
export function holdTab(): () => void {
  const work = Symbol("work");
  underway.add(work);
  window.addEventListener("beforeunload", askBeforeLeaving);
  return () => {
    underway.delete(work);
    if (underway.size === 0) window.removeEventListener("beforeunload", askBeforeLeaving);
  };
}

export const isTabHeld = (): boolean => underway.size > 0;
