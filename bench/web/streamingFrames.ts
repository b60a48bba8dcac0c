/** Runs inside the browser: streams a long answer through the markdown renderer and times each frame with its layout. */
import { createElement } from "react";
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { Prose } from "#ui/markdown.tsx";

const LENGTH = 100_000;
const CHARACTERS_PER_FRAME = 40;
const sentence = "A sentence with **weight**, some `code` and a [link](https://a.example/). ";
const section = `## Heading\n\n${sentence.repeat(25)}\n\n${`- ${sentence}\n`.repeat(8)}\n${sentence.repeat(3)}\n\n`;
const answer = section.repeat(Math.ceil(LENGTH / section.length));

/** The mean time of a frame in the first and in the last tenth of the answer. */
export function timeStreamingFrames(): { start: number; end: number } {
  const host = document.body.appendChild(document.createElement("div"));
  const root = createRoot(host);
  const stream = (from: number, to: number) => {
    const started = performance.now();
    for (let length = from; length < to; length += CHARACTERS_PER_FRAME) {
      flushSync(() => root.render(createElement(Prose, { text: answer.slice(0, length), streaming: true })));
      host.getBoundingClientRect();
    }
    return ((performance.now() - started) * CHARACTERS_PER_FRAME) / (to - from);
  };
  const start = stream(0, 0.1 * LENGTH);
  stream(0.1 * LENGTH, 0.9 * LENGTH);
  const end = stream(0.9 * LENGTH, LENGTH);
  root.unmount();
  host.remove();
  return { start, end };
}
