/** Dictation with a microphone and a recognition of its own: it closes what it opened, and loses no words. */
import { act, fireEvent, render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Recognition } from "#ui/helpers/speechRecognition.ts";
import { sampleAnswers } from "../../../../dev/answers.ts";
import { createFakeBridge } from "../../../../dev/fakeBridge.ts";
import { Dictation, type DictationInput } from "./Dictation.tsx";
import type { VoiceControllerOptions } from "./voiceController.ts";

/**
 * Filled by the constructor below in order of creation, so the last one belongs to the latest
 * recording.
 */
let recognitions: Recognition[];
/**
 * Opened tracks minus stopped ones: 0 means that all are closed again, and a track stopped twice
 * would show as -1.
 */
let openTracks: number;
let microphones: string[];
/**
 * Awaited before a track opens. A test can replace it to hold the microphone back.
 */
let openMicrophone: () => Promise<void>;

const speech: VoiceControllerOptions = {
  SpeechRecognition: class {
    constructor() {
      recognitions.push(this as never);
    }
    /**
     * Starting and aborting report nothing by themselves: results, errors and the end come when a
     * test calls the handlers.
     */
    start() {}
    abort() {}
  } as never,
  mediaDevices: {
    addEventListener() {},
    removeEventListener() {},
    async enumerateDevices() {
      // Each name serves as id and label. With the single one set before each test the picker
      // stays hidden, as it needs two.
      return microphones.map((deviceId) => ({ deviceId, kind: "audioinput", label: deviceId }));
    },
    async getUserMedia() {
      // The track counts as open only once this wait is over, so a delayed microphone leaves the
      // count at 0.
      await openMicrophone();
      openTracks += 1;
      const track = {
        stop: () => {
          openTracks -= 1;
        },
      };
      return { getTracks: () => [track], getAudioTracks: () => [track] };
    },
  } as never,
  permissions: { query: async () => ({ state: "granted" }) as never },
};

/**
 * A bare mock returns undefined, and awaiting that succeeds, so sending works unless a test sets
 * another outcome.
 */
const input = {
  disabled: false,
  onSend: vi.fn<DictationInput["onSend"]>(),
  onApplyCommand: vi.fn<DictationInput["onApplyCommand"]>(),
  onWordsLeft: vi.fn<DictationInput["onWordsLeft"]>(),
};

beforeEach(() => {
  recognitions = [];
  openTracks = 0;
  microphones = ["Desk"];
  openMicrophone = async () => {};
  // The mocks are shared by the tests, so calls and one-time results must not carry over.
  for (const handler of [input.onSend, input.onApplyCommand, input.onWordsLeft]) handler.mockReset();
  Object.assign(globalThis, { corvaneDesktop: createFakeBridge(sampleAnswers()).bridge });
});
afterEach(() => {
  Reflect.deleteProperty(globalThis, "corvaneDesktop");
});

/**
 * Renders the component and gets past the permission, for the tests that record. Whatever track
 * the asking opens must be closed again by the time recording is offered.
 */
async function allowed() {
  const user = userEvent.setup();
  const view = render(<Dictation {...input} speech={speech} />);
  await user.click(screen.getByRole("button", { name: "Allow microphone" }));
  await screen.findByRole("button", { name: "Start recording" });
  expect(openTracks).toBe(0);
  return { user, ...view };
}

/**
 * Speaks through the newest recognition, in the shape of the Web Speech API: each result has its
 * first alternative at index 0. One call carries the whole list from index 0, final or not.
 * Without a recognition it does nothing.
 */
const hear = (...words: [text: string, isFinal: boolean][]) =>
  act(() =>
    recognitions.at(-1)?.onresult?.({
      resultIndex: 0,
      results: words.map(([transcript, isFinal]) => ({ 0: { transcript }, isFinal })),
    }),
  );
const review = () => screen.findByLabelText<HTMLTextAreaElement>("Review the transcript before sending");

test("the chord records while it is held, and the words are read over before they are sent", async () => {
  const { user } = await allowed();
  const chord = { key: "M", ctrlKey: true, shiftKey: true };
  // A repeated keydown comes from a key that was already held, and must not start a recording.
  fireEvent.keyDown(window, { ...chord, repeat: true });
  expect(screen.queryByRole("button", { name: "Stop recording" })).toBeNull();
  fireEvent.keyDown(window, chord);
  await waitFor(() => expect(openTracks).toBe(1));
  // The second part isn't final when the chord ends, and still has to be in the text.
  hear(["Open the joist ends", true], [" in the north wall", false]);
  // Letting go of one key of the chord is enough. The count is checked with no wait, so the track
  // must be closed within the event itself.
  fireEvent.keyUp(window, { key: "Shift" });
  expect(openTracks).toBe(0);
  expect((await review()).value).toBe("Open the joist ends in the north wall");
  await user.type(await review(), ".");
  await user.click(screen.getByRole("button", { name: "Send" }));
  expect(input.onSend).toHaveBeenCalledWith("Open the joist ends in the north wall.");
});

test("the chord's end is heard, and the microphone can be closed, also while a turn is running", async () => {
  const { user, rerender } = await allowed();
  const turnBegins = (disabled: boolean) => rerender(<Dictation {...input} disabled={disabled} />);
  fireEvent.keyDown(window, { key: "M", ctrlKey: true, shiftKey: true });
  await waitFor(() => expect(openTracks).toBe(1));
  turnBegins(true);
  // The chord was pressed before the turn began, so its end must still be heard while `disabled`
  // is true.
  fireEvent.keyUp(window, { key: "M" });
  expect(openTracks).toBe(0);

  // Nothing was heard, yet the review has opened with an empty text. It is cancelled before the
  // next recording.
  await user.click(screen.getByRole("button", { name: "Cancel" }));
  turnBegins(false);
  await user.click(screen.getByRole("button", { name: "Start recording" }));
  turnBegins(true);
  await user.click(screen.getByRole("button", { name: "Stop recording" }));
  expect(openTracks).toBe(0);
});

test("a microphone that opens after the recording has ended is closed at once", async () => {
  const { user } = await allowed();
  let opened = () => {};
  // Replaced after `allowed`, so that the permission step still runs with a microphone that opens
  // at once.
  openMicrophone = () => new Promise((resolve) => (opened = resolve));
  await user.click(screen.getByRole("button", { name: "Start recording" }));
  await user.click(screen.getByRole("button", { name: "Stop recording" }));
  await user.click(await screen.findByRole("button", { name: "Cancel" }));
  // Only now does the track open: the count goes from 0 to 1 and has to be back at 0, with no
  // recognition created for it.
  await act(async () => opened());
  expect(openTracks).toBe(0);
  expect(recognitions).toHaveLength(0);
});

test("words that a failure or the end of the screen cuts off are handed over", async () => {
  const { user, unmount } = await allowed();
  await user.click(screen.getByRole("button", { name: "Start recording" }));
  hear(["A long thought", true]);
  // This error ends the recording, and the words go to `onWordsLeft` at once.
  act(() => recognitions.at(-1)?.onerror?.({ error: "network" }));
  expect(input.onWordsLeft).toHaveBeenCalledWith("A long thought");
  expect(screen.getByRole("alert").textContent).toContain("could not be reached");
  expect(openTracks).toBe(0);

  await user.click(screen.getByRole("button", { name: "Try again" }));
  await user.click(await screen.findByRole("button", { name: "Start recording" }));
  // Silence doesn't end the recording: the word after it still reaches the review.
  act(() => recognitions.at(-1)?.onerror?.({ error: "no-speech" }));
  hear(["Another", true]);
  act(() => recognitions.at(-1)?.onend?.());
  expect((await review()).value).toBe("Another");
  // The words stand in the review, unsent, when the screen goes, and so they are handed over.
  unmount();
  expect(input.onWordsLeft).toHaveBeenLastCalledWith("Another");
});

test("a spoken change asks first, and comes back to be read when it could not be made", async () => {
  const { user, unmount } = await allowed();
  const say = async (text: string) => {
    await user.click(await screen.findByRole("button", { name: "Start recording" }));
    hear([text, true]);
    await user.click(screen.getByRole("button", { name: "Stop recording" }));
  };
  await say("Use a debate everywhere");
  await user.click(screen.getByRole("button", { name: "Check for a settings change" }));
  const question = await screen.findByRole("group", { name: "Confirm shared settings change" });
  expect(question.textContent).toContain("strategy: Debate");
  input.onApplyCommand.mockRejectedValueOnce(new Error("Shared settings are unavailable."));
  await user.click(screen.getByRole("button", { name: "Apply" }));
  expect((await review()).value).toBe("Use a debate everywhere");
  expect(screen.getByRole("alert").textContent).toBe("Shared settings are unavailable.");

  await user.clear(await review());
  await user.type(await review(), "Good morning");
  await user.click(screen.getByRole("button", { name: "Check for a settings change" }));
  expect(await screen.findByText(/No settings change was found/)).toBeTruthy();

  // Adds to the text that stands there, so the words handed over at the end are both parts
  // together.
  await user.type(await review(), ", use a debate everywhere");
  await user.click(screen.getByRole("button", { name: "Check for a settings change" }));
  // Keeps the change pending, so that the screen can go while it is being made. When it then
  // fails, there is no review to return to, and the words must go to `onWordsLeft`.
  let fail = (_: Error) => {};
  input.onApplyCommand.mockReturnValueOnce(new Promise((_, reject) => (fail = reject)));
  await user.click(await screen.findByRole("button", { name: "Apply" }));
  unmount();
  fail(new Error("Shared settings are unavailable."));
  await waitFor(() =>
    expect(input.onWordsLeft).toHaveBeenCalledWith("Good morning, use a debate everywhere"),
  );
});

test("says so when no speech service is there", () => {
  // A missing `mediaDevices` is enough, though a recognition is still supplied.
  render(<Dictation {...input} speech={{ ...speech, mediaDevices: undefined }} />);
  // The description comes from the line that `aria-describedby` points to, so the query also
  // checks that the button and its reason are linked.
  const button = screen.getByRole("button", {
    name: "No dictation",
    description: /no speech service is built into this app/,
  });
  expect(button.getAttribute("aria-disabled")).toBe("true");
  // It isn't news each time that the chat opens.
  expect(screen.queryByRole("status")).toBeNull();
});
