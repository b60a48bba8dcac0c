import { screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, it } from "vitest";
import { renderPage } from "../../../tests/testService.tsx";
import Help from "./Help.tsx";

const open = (at: string) => renderPage(<Help />, { at, path: "/app/help/:slug?" });
const marked = () => screen.queryAllByRole("button", { current: "page" }).map((button) => button.textContent);

it.each([
  ["/app/help", ["Quick start"]],
  ["/app/help/policy-and-controls", ["Policy and controls", "Policy and controls"]],
  ["/app/help/constructor", []],
])("%s marks %j", (address, titles) => {
  open(address);
  expect(marked()).toEqual(titles);
  expect(screen.queryByText("Article not found.") !== null).toBe(titles.length === 0);
});

it("searches from two characters on, and a result ends the search", async () => {
  open("/app/help");
  await userEvent.keyboard("{Control>}k{/Control}  t");
  screen.getByRole("navigation", { name: "Contents" });
  await userEvent.keyboard("o ");
  screen.getByText('No articles found for "to"');
  await userEvent.keyboard("SIEM");
  screen.getByText('1 result for "to SIEM"');
  await userEvent.click(screen.getByRole("button", { name: /SIEM/ }));
  expect(marked()).toEqual(["Audit logs & compliance export"]);
  expect(screen.getByRole<HTMLInputElement>("searchbox").value).toBe("");
});
