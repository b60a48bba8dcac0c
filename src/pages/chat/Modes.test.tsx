/*
 * Checks that choosing a chat mode leads back to the thread that was open: it renders the page
 * beside a probe which prints the router's address, presses a card and reads that address.
 */
import { screen } from "@testing-library/react";
import { useLocation } from "react-router";
import { test } from "vitest";
import { press } from "#tests/press.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { keepOpenChat } from "../../lib/stores/openChat.ts";
import Modes from "./Modes.tsx";

function Address() {
  const { pathname, search } = useLocation();
  return <output>{pathname + search}</output>;
}

test("whoever looks at the modes in the middle of a chat comes back to it", async () => {
  await startTestService();
  // Runs before the page is rendered, so the first render already has the address of this thread.
  keepOpenChat("t1");
  renderPage(
    <>
      <Modes />
      <Address />
    </>,
    { at: "/app/chat/modes" },
  );
  await press(/One model, full control/);
  await screen.findByText("/app/chat?thread=t1");
});
