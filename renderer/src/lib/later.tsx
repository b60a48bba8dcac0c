/**
 * A component that is fetched on its own. Once it is there it draws at once: React's own lazy components hold a
 * screen back for a third of a second after they have arrived.
 */
import { type ComponentType, useEffect, useState } from "react";

type Fetch<Input> = () => Promise<{ default: ComponentType<Input> }>;

export function later<Input extends object>(fetch: Fetch<Input>) {
  let Loaded: ComponentType<Input> | undefined;
  let fetching: Promise<void> | undefined;

  function load(): Promise<void> {
    fetching ??= fetch().then(
      (module) => {
        Loaded = module.default;
      },
      (error) => {
        fetching = undefined;
        throw error;
      },
    );
    return fetching;
  }

  // biome-ignore lint/correctness/noComponentHookFactories: called once for each screen, when its module is read
  function Later(input: Input) {
    const [, redraw] = useState(0);
    useEffect(() => {
      if (Loaded) return;
      load().then(
        () => redraw(1),
        // Thrown while drawing, so that the window's failure screen shows it.
        (error) =>
          redraw(() => {
            throw error;
          }),
      );
    }, []);
    return Loaded ? <Loaded {...input} /> : null;
  }

  return Object.assign(Later, { load });
}
