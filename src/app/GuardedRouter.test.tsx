/*
 * Checks when `GuardedRouter` holds somebody back who has unsaved changes, and that their answer
 * is carried out. `Wizard` registers such changes as soon as it is mounted, and its links try the
 * ways out. The router works on the real browser history here, so each test first sets the
 * address, then waits until `mayClose` reports false, which shows that the guard is active, and
 * only then navigates.
 */
import { act, render, screen, waitFor } from "@testing-library/react";
import { Link, Route, Routes } from "react-router";
import { expect, test } from "vitest";
import { press } from "#tests/press.ts";
import { Dialog } from "#ui/index.ts";
import { useUnsavedChanges } from "../lib/drafts/unsaved.ts";
import { authStore } from "../lib/stores/auth.ts";
import { GuardedRouter } from "./GuardedRouter.tsx";

/**
 * Has unsaved changes from the start; only the Publish link calls `release` before it leaves.
 */
function Wizard() {
  const release = useUnsavedChanges(true, "The pack is not published.");
  return (
    <>
      <Link to="?step=2">Next step</Link>
      <Link to="/other">Other page</Link>
      <Link to="/other" onClick={release}>
        Publish
      </Link>
    </>
  );
}

/**
 * False means that a listener has prevented the closing. Without `cancelable` the event couldn't
 * be prevented and the result would always be true.
 */
const mayClose = () => window.dispatchEvent(new Event("beforeunload", { cancelable: true }));

test("leaving unsaved changes asks first, by a link, by Back and when the tab closes", async () => {
  history.replaceState(null, "", "/other");
  render(
    <GuardedRouter>
      <Routes>
        <Route path="/" element={<Wizard />} />
        <Route path="/other" element={<Link to="/">Begin</Link>} />
      </Routes>
    </GuardedRouter>,
  );
  await press("Begin", "link");
  await waitFor(() => expect(mayClose()).toBe(false));

  await press("Next step", "link");
  // A new `step` on the same path passes without a question, unlike the change of `section` in the
  // next test.
  expect([screen.queryByText("Leave without saving?"), location.search]).toEqual([null, "?step=2"]);
  await press("Other page", "link");
  await screen.findByText("The pack is not published.");
  await press("Stay");
  expect([screen.queryByText("Leave without saving?"), location.pathname]).toEqual([null, "/"]);

  // The history now holds `/other`, `/` and `/?step=2`, so two steps back is the page outside the
  // wizard.
  history.go(-2);
  await screen.findByText("Leave without saving?");
  // The browser changes the address before the router can ask, so the test waits for it to be put
  // back.
  await waitFor(() => expect(location.pathname).toBe("/"));
  await press("Stay");
  // The same two steps reach `/other` again only if Stay has restored the place in the history as
  // well as the address.
  history.go(-2);
  await screen.findByText("Leave without saving?");
  await waitFor(() => expect(location.pathname).toBe("/"));
  await press("Leave");
  await screen.findByText("Begin");
  expect([mayClose(), location.pathname]).toEqual([true, "/other"]);

  // Works only if Leave went back in the history; a newly added entry would have nothing ahead of
  // it.
  history.forward();
  await press("Publish", "link");
  await screen.findByText("Begin");
});

test("another tab of the same page asks first too", async () => {
  history.replaceState(null, "", "/?section=defaults");
  render(
    <GuardedRouter>
      <Wizard />
      <Link to="?section=answer-model">Answer model</Link>
    </GuardedRouter>,
  );
  await waitFor(() => expect(mayClose()).toBe(false));
  await press("Answer model", "link");
  await screen.findByText("Leave without saving?");
  expect(location.search).toBe("?section=defaults");
  await press("Leave");
  expect(location.search).toBe("?section=answer-model");
});

test("the question lies above an open dialog", async () => {
  history.replaceState(null, "", "/");
  render(
    <GuardedRouter>
      <Wizard />
      <Dialog open title="Storage" onOpenChange={() => {}}>
        <Link to="/other">Help</Link>
      </Dialog>
    </GuardedRouter>,
  );
  await waitFor(() => expect(mayClose()).toBe(false));
  // This link lies inside the dialog, which is therefore still open when Stay has to be reachable.
  await press("Help", "link");
  await press("Stay");
  expect([screen.queryByText("Leave without saving?"), location.pathname]).toEqual([null, "/"]);
});

test("whoever signs out is not asked to stay", async () => {
  authStore.setState({ isLoggedIn: true });
  history.replaceState(null, "", "/");
  render(
    <GuardedRouter>
      <Routes>
        <Route path="/" element={<Wizard />} />
        <Route path="/other" element="Signed out" />
      </Routes>
    </GuardedRouter>,
  );
  await waitFor(() => expect(mayClose()).toBe(false));
  // `act` lets React take in the sign-out before the link is pressed. The wizard is still mounted
  // with its changes, so only the sign-out can have lifted the question.
  act(() => authStore.setState({ isLoggedIn: false }));
  await press("Other page", "link");
  await screen.findByText("Signed out");
});
