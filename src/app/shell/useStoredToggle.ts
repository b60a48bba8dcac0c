/** A switch that starts off and outlasts a reload. */
import { useState } from "react";
import { localStore } from "#ui/helpers/storage.ts";

export function useStoredToggle(key: string): [on: boolean, toggle: () => void] {
  const [on, setOn] = useState(() => localStore.get(key) === "1");
  const toggle = () => {
    localStore.set(key, on ? "0" : "1");
    setOn(!on);
  };
  return [on, toggle];
}
