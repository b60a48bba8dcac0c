import { render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { AnswerText } from "./turnTexts.tsx";

test("an answer names its language, by which a screen reader chooses its voice", async () => {
  const { container } = render(<AnswerText text="Il faut **vingt** minutes pour les pommes de terre." />);
  const languageOfAnswer = () =>
    screen
      .getByText(/pommes/)
      .closest("[lang]")
      ?.getAttribute("lang");
  expect(languageOfAnswer()).toBe("fr");
  await expect.poll(() => container.querySelector("strong")).toBeTruthy();
  expect(languageOfAnswer()).toBe("fr");
});
