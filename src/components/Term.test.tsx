/*
 * Checks that a word outside the glossary is rendered plainly, and that the explanation of a known
 * one opens and closes by mouse and by keyboard. Opening is awaited with `findBy` queries because
 * the hover only acts after a delay.
 */
import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, it } from "vitest";
import { Term } from "./Term.tsx";

const expectClosed = () => waitFor(() => expect(screen.queryByRole("tooltip")).toBeNull());

it("leaves a word that the glossary doesn't know as it is", () => {
  // Plain objects inherit a "constructor" property, so this key would show up a lookup that reads
  // the glossary as a bare object.
  expect(render(<Term k="constructor">word</Term>).container.innerHTML).toBe("<span>word</span>");
});

it("opens under the mouse and stays until Escape; Enter opens and closes it", async () => {
  render(<Term k="dwp" />);
  const button = screen.getByRole("button", { name: "Definition of Corvane package" });
  await userEvent.hover(button);
  const card = await screen.findByRole("tooltip");
  await userEvent.unhover(button);
  expect([card.isConnected, card.id]).toEqual([true, "term-desc-corvane-package"]);
  expect(button.getAttribute("aria-describedby")).toBe(card.id);
  await userEvent.keyboard("{Escape}");
  await expectClosed();

  button.focus();
  await userEvent.keyboard("{Enter}");
  await screen.findByRole("link", { name: "Learn more →" });
  await userEvent.keyboard("{Enter}");
  await expectClosed();
});
