import { fireEvent, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { press } from "#tests/press.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import Whiteboard from "./Whiteboard.tsx";

test("a title that could not be saved stays, and the last of two quick ones is stored", async () => {
  const { account, fail, hold } = await startTestService();
  const { id } = (await account.post("/v1/whiteboards", { title: "Tide" })).body;
  const path = `/v1/whiteboards/${id}`;
  const read = async () => (await account.get(path)).body.title;
  renderPage(<Whiteboard />, { at: `/${id}`, path: ":id" });
  await screen.findByRole("heading", { name: "Tide" });
  const title = screen.getByRole("textbox", { name: "Title" });
  const rename = (text: string) => {
    title.textContent = text;
    fireEvent.input(title);
    fireEvent.blur(title);
  };

  const mend = fail(`PATCH ${path}`);
  rename("Ebb");
  await screen.findByText("That did not work.");
  expect(title.textContent).toBe("Ebb");
  mend();
  await press("Try again");
  await expect.poll(read).toBe("Ebb");

  const answer = hold("PATCH");
  rename("Flood");
  rename("Spring tide");
  answer();
  await expect.poll(read).toBe("Spring tide");
});
