/*
 * Walks away from a page with unsaved changes in a router held in memory, and closes the tab with
 * a simulated event. The wizard reports its changes as soon as it is mounted, and the layout keeps
 * the guard beside the page, so the question can appear over either route. The walks build on one
 * another: Stay leaves the wizard open for the step back, and the step forward mounts it anew.
 */
import { render, screen, waitFor } from "@testing-library/react";
import { createMemoryRouter, Link, Outlet, RouterProvider } from "react-router";
import { expect, test } from "vitest";
import { press } from "#tests/press.ts";
import { useUnsavedChanges } from "../lib/drafts/unsaved.ts";
import { LeaveGuard } from "./LeaveGuard.tsx";

function Wizard() {
  const release = useUnsavedChanges(true, "The pack is not published.");
  return (
    <>
      <Link to="/other">Other page</Link>
      <Link to="/other" onClick={release}>
        Publish
      </Link>
    </>
  );
}

const Frame = () => (
  <>
    <Outlet />
    <LeaveGuard />
  </>
);

/**
 * `dispatchEvent` returns false when a listener has called `preventDefault`, so false means that
 * the browser would ask.
 */
const mayClose = () => window.dispatchEvent(new Event("beforeunload", { cancelable: true }));

test("leaving unsaved changes asks first, by a link, by Back and when the tab closes", async () => {
  const pages = [
    { path: "/", element: <Wizard /> },
    { path: "/other", element: "Elsewhere" },
  ];
  // Index 1 opens the wizard with `/other` behind it, which gives `navigate(-1)` somewhere to go.
  const router = createMemoryRouter([{ element: <Frame />, children: pages }], {
    initialEntries: ["/other", "/"],
    initialIndex: 1,
  });
  render(<RouterProvider router={router} />);
  await waitFor(() => expect(mayClose()).toBe(false));

  await press("Other page", "link");
  await screen.findByText("The pack is not published.");
  await press("Stay");
  expect(screen.queryByText("Leave without saving?")).toBeNull();

  await router.navigate(-1);
  await press("Leave");
  await screen.findByText("Elsewhere");
  expect(mayClose()).toBe(true);

  await router.navigate(1);
  // `Link` runs its `onClick` before it navigates, so the changes are released by the time the
  // guard decides.
  await press("Publish", "link");
  await screen.findByText("Elsewhere");
});
