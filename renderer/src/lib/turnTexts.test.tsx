/*
 * Renders answers through `AnswerText` and checks what a screen reader gets from them. The first
 * test looks at the `lang` attribute before and after the typeset version replaces the plain
 * paragraphs. The second resets the module cache and delays the Markdown import, so the plain text
 * surely stands there first, then reads what was announced.
 */
import { render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { speakNews } from "#ui/index.ts";
import { AnswerText } from "./turnTexts.tsx";

test("an answer names its language, by which a screen reader chooses its voice", async () => {
  const { container } = render(<AnswerText text="Il faut **vingt** minutes pour les pommes de terre." />);
  const languageOfAnswer = () =>
    screen
      .getByText(/pommes/)
      .closest("[lang]")
      ?.getAttribute("lang");
  expect(languageOfAnswer()).toBe("fr");
  // `strong` exists only once Markdown has rendered, because the plain paragraphs show the
  // asterisks as they are.
  await expect.poll(() => container.querySelector("strong")).toBeTruthy();
  expect(languageOfAnswer()).toBe("fr");
});

test("the window's first answer is heard once, and without its signs", async () => {
  // The spy has to stand before `speakNews` runs, since `heard` reads the first shadow root
  // attached from here on.
  const shadows = vi.spyOn(Element.prototype, "attachShadow");
  onTestFinished(speakNews());
  // As after a start: nothing has been typeset yet, and the first time takes a moment.
  vi.resetModules();
  vi.doMock("#ui/markdown.tsx", async (importOriginal) => {
    await new Promise((resolve) => setTimeout(resolve, 500));
    return importOriginal();
  });
  onTestFinished(() => void vi.doUnmock("#ui/markdown.tsx"));
  const fresh = await import("./turnTexts.tsx");
  const { rerender } = render(<section role="log" />);
  await Promise.resolve();
  rerender(
    <section role="log">
      <article>
        <fresh.AnswerText text={"Boil them for **twenty** minutes.\n\n- Salt"} />
      </article>
    </section>,
  );
  const heard = () =>
    [...(shadows.mock.results[0]?.value.querySelectorAll("p") ?? [])].map(({ textContent }) => textContent);
  await expect.poll(heard).toEqual(["Boil them for twenty minutes. Salt"]);
});
