/**
 * A component that is fetched on its own. Once it is there it draws at once: React's own lazy components hold a
 * screen back for a third of a second after they have arrived.
 */
import { type ComponentType, memo, useEffect, useState } from "react";

type Fetch<Input> = () => Promise<{ default: ComponentType<Input> }>;

export function lazyScreen<Input extends object>(fetch: Fetch<Input>) {
  let loaded: ComponentType<Input> | undefined;
  let fetching: Promise<void> | undefined;

  function load(): Promise<void> {
    fetching ??= fetch().then(
      (module) => {
        loaded = module.default;
      },
      (error) => {
        fetching = undefined;
        throw error;
      },
    );
    return fetching;
  }

  // biome-ignore lint/correctness/noComponentHookFactories: called once for each screen, when its module is read
  function LazyScreen(input: Input) {
    const [Screen, setScreen] = useState(() => loaded);
    useEffect(() => {
      // What was missing when it was drawn may have come since.
      if (Screen) return;
      load().then(
        () => setScreen(() => loaded),
        // Thrown while drawing, so that the window's failure screen shows it.
        (error) =>
          setScreen(() => {
            throw error;
          }),
      );
    }, [Screen]);
    return Screen ? <Screen {...input} /> : null;
  }

  return Object.assign(memo(LazyScreen), { load });
}
