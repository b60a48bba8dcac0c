/*
 * Fills a limited field exactly, then pastes beyond its limit and follows the message until a key
 * clears it.
 */
import { render, screen, waitFor } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test } from "vitest";
import { tellCutPastes } from "./tellCutPastes.ts";

test("whoever pastes more than a field takes learns how much is missing, and can go on", async () => {
  tellCutPastes();
  render(<textarea defaultValue="Oil" maxLength={8} />);
  const field = screen.getByRole<HTMLTextAreaElement>("textbox");
  await userEvent.type(field, " ");
  await userEvent.paste("lamp");
  // 4 characters plus 4 fill the 8, so nothing is missing.
  await waitFor(() => expect(field.validationMessage).toBe(""));
  // The field is full: 8 + 9 - 8 leaves 9 out.
  await userEvent.paste("s, twelve");
  expect(field.value).toBe("Oil lamp");
  await waitFor(() => expect(field.validationMessage).toMatch(/8 characters.* last 9 .*left out/));
  await userEvent.type(field, "{Backspace}");
  expect(field.checkValidity()).toBe(true);
});
