/*
 * Drives the dictation button through a fake browser recognizer, whose events the tests fire by
 * hand. A click on the button makes the hook attach its handlers to the fake; the tests then call
 * `onresult`, `onerror` and `onend` as a browser would, and look at what reaches the callbacks and
 * the screen. Each event runs inside `act`, so that React has rendered its effect before the next
 * check.
 */
import { act, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, onTestFinished, test, vi } from "vitest";
import type { Recognition } from "#ui/helpers/speechRecognition.ts";
import { VoiceDictation } from "./VoiceDictation.tsx";

const pressStart = () => userEvent.click(screen.getByRole("button", { name: "Start voice dictation" }));

function stubRecognition(): Recognition {
  const recognition = { start: vi.fn(), abort: vi.fn() } as unknown as Recognition;
  // The `construct` trap returns the same object for every `new`, which is how a test gets at the
  // handlers that the hook has set. A second start reuses that object and sets them afresh.
  vi.stubGlobal("webkitSpeechRecognition", new Proxy(class {}, { construct: () => recognition }));
  onTestFinished(() => void vi.unstubAllGlobals());
  return recognition;
}

test("what is said goes to the composer, a command waits for consent, and leaving closes the microphone", async () => {
  const recognition = stubRecognition();
  // Gives no confidence at all. The hook holds back only a confidence of exactly 0, so a final
  // result counts as settled here.
  const say = (transcript: string, isFinal: boolean) =>
    act(() => recognition.onresult?.({ resultIndex: 0, results: [{ isFinal, 0: { transcript } }] }));
  const [onTranscript, onCommand] = [vi.fn(), vi.fn()];
  const { unmount } = render(<VoiceDictation onTranscript={onTranscript} onCommand={onCommand} />);

  await pressStart();
  say("switch to", false);
  screen.getByText("switch to");
  say(" Switch to Claude. ", true);
  expect(onTranscript.mock.calls).toEqual([["Switch to Claude."]]);
  expect(onCommand).not.toHaveBeenCalled();
  await userEvent.click(screen.getByRole("button", { name: "Apply" }));
  expect(onCommand).toHaveBeenCalledWith(expect.objectContaining({ args: { vendor: "anthropic" } }));

  say("My question", false);
  // The error alone hands nothing on; the unsettled words reach the composer with the `onend` that
  // follows.
  act(() => recognition.onerror?.({ error: "network" }));
  act(() => recognition.onend?.());
  expect(onTranscript).toHaveBeenLastCalledWith("My question");

  act(() => recognition.onerror?.({ error: "not-allowed" }));
  expect(screen.getByRole("alert").textContent).toBe("Microphone permission was denied.");
  await pressStart();
  say("and one more", false);
  // Nothing has ended this recording, so "and one more" can only come from the hook's cleanup,
  // which hands on the words before it aborts.
  unmount();
  expect(recognition.abort).toHaveBeenCalled();
  expect(onTranscript.mock.calls).toEqual([["Switch to Claude."], ["My question"], ["and one more"]]);
});

test("a phone that calls its guesses final has each sentence in the message once", async () => {
  const recognition = stubRecognition();
  const onTranscript = vi.fn();
  render(<VoiceDictation onTranscript={onTranscript} />);
  const guess = (transcript: string, confidence: number) =>
    act(() =>
      recognition.onresult?.({ resultIndex: 0, results: [{ isFinal: true, 0: { transcript, confidence } }] }),
    );
  await pressStart();
  // A confidence of 0 keeps a guess unsettled though it is called final, and each guess replaces
  // the one before. The third, at 0.9, is handed on and leaves nothing unsettled, so `onend` adds
  // no second copy.
  guess("Meet", 0);
  guess("Meet me at", 0);
  guess("Meet me at eight", 0.9);
  act(() => recognition.onend?.());
  await pressStart();
  // This sentence never gets a confidence above 0, so `onend` has to deliver it.
  guess("Bring the keys", 0);
  act(() => recognition.onend?.());
  expect(onTranscript.mock.calls).toEqual([["Meet me at eight"], ["Bring the keys"]]);
});

// Without the stub there is no recognizer class. The button can still be pressed, and the press is
// what brings up the message.
test("a browser without speech recognition says so", async () => {
  render(<VoiceDictation onTranscript={() => {}} />);
  await pressStart();
  expect(screen.getByRole("alert").textContent).toBe("Voice dictation is not supported in this browser.");
});
