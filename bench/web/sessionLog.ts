/** Runs inside the browser: adds rows to a full session log and times each one with its layout. */
import { createElement } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { SessionLogView } from "#src/app/inspector/SessionLogView.tsx";
import { MAX_LOG_ENTRIES, sessionLogStore } from "#src/lib/inspector/sessionLog.ts";
import { median } from "../row.ts";

/**
 * Fills the shared log store up to its limit, mounts the log view over it and returns the median
 * of 60 timed additions. A timed row enters through the store, so the view renders in answer to
 * the store's change.
 */
const addRow = () =>
  sessionLogStore
    .getState()
    .append("info", "Retrieve memory: 3 of 120 memories fit the question, 640 tokens");

export async function timeLogRow(): Promise<number> {
  const host = document.body.appendChild(document.createElement("div"));
  host.style.cssText = "inline-size: 320px; block-size: 700px; overflow: auto";
  for (let row = 0; row < MAX_LOG_ENTRIES; row++) addRow();
  const root = createRoot(host);
  flushSync(() => root.render(createElement(SessionLogView)));
  const times: number[] = [];
  while (times.length < 60) {
    // Starts each addition in a fresh frame, so the paint of the row before is not counted.
    await new Promise(requestAnimationFrame);
    const started = performance.now();
    flushSync(addRow);
    // Reading the rectangle forces the layout now, before the clock is read.
    host.getBoundingClientRect();
    times.push(performance.now() - started);
  }
  root.unmount();
  host.remove();
  return median(times);
}
