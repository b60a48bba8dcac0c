/**
 * Two people take turns in one window. Ada opens each screen, types into its fields, presses what she finds there, and is
 * signed out. Ben signs in without leaving the screen, and nothing that it showed her may stand there. A new screen is tried
 * by itself.
 */
import { act, fireEvent, render } from "@testing-library/react";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { sampleAnswers } from "../../dev/answers.ts";
import { type Answers, createFakeBridge } from "../../dev/fakeBridge.ts";
import { HASH_ROUTES, isSettingsRoute } from "./routes.ts";

const HERS = " quoll";
const HIS_ID = "-ben";
/** The computer's own, whoever uses it. */
const SHARED = /^(?:account|capture|connections|identity|integrations|models|sync|system|vault)\./;
/** What ends the look at a screen, or takes away what is to be found there. */
const LEFT_ALONE = /clear|close|continue|delete|leave|new conversation|remove|revoke|sign|stop/i;

/** An answer with a word of hers in its texts, or with ids of his. */
function rewrite(value: unknown, isHers: boolean, name = ""): unknown {
  if (typeof value === "string") {
    if (isHers) return /[ /]/.test(value) || /^(?:label|name|title)$/.test(name) ? value + HERS : value;
    return /^(?:id|slug|\w+Id)$/.test(name) ? value + HIS_ID : value;
  }
  if (Array.isArray(value)) return value.map((item) => rewrite(item, isHers, name));
  if (typeof value !== "object" || value === null) return value;
  return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, rewrite(inner, isHers, key)]));
}
const restore = (payload: unknown) =>
  payload && JSON.parse(JSON.stringify(payload).replaceAll(HERS, "").replaceAll(`${HIS_ID}"`, '"'));

const fake = createFakeBridge();
let email: string | undefined;
async function signIn(next: string | undefined) {
  email = next;
  act(() => {
    fake.emit("system.statusChanged", {});
    fake.emit("history.changed", {});
  });
  const menu = () => document.querySelector(".account-menu")?.textContent;
  await vi.waitFor(() => expect(menu()).toBe(next ?? "Sign in"));
}

/** Its modules remember who was there, and other files of this worker have used them. */
let openShell: () => void;
beforeAll(async () => {
  vi.stubGlobal("corvaneDesktop", fake.bridge);
  vi.stubGlobal(
    "ResizeObserver",
    class {
      observe() {}
      disconnect() {}
    },
  );
  vi.resetModules();
  // What was kept there would be restored: the end of an agent's run that was closed shows no more.
  const emptied = indexedDB.deleteDatabase("corvane-window");
  await new Promise((resolve) => emptied.addEventListener("success", resolve));
  const [{ Shell }, { restoreKeptTexts }, { answerQuestions }] = [
    await import("./Shell.tsx"),
    await import("../lib/keptTexts.ts"),
    await import("../../dev/answerQuestions.ts"),
  ];
  void restoreKeptTexts();
  answerQuestions(() => true);
  openShell = () => void render(<Shell />);
});
afterAll(() => {
  vi.unstubAllGlobals();
  vi.resetModules();
  window.location.hash = "";
});

const listHers = (place = ".shell") =>
  [...document.querySelectorAll(`${place} *`)]
    .filter(({ children, textContent }) => children.length === 0 && textContent?.includes(HERS))
    .map((element) => `${element.closest("section, aside, header")?.className}: ${element.textContent}`);

/** The history stands in the memory, and tasks in a frame of the web app. */
const SCREENS = HASH_ROUTES.filter((route) => !isSettingsRoute(route) && !/^(?:history|work)$/.test(route));

test.each(SCREENS)("what “%s” has shown one account is gone for the next", async (route) => {
  for (const [channel, reply] of Object.entries(sampleAnswers()))
    fake.answer({
      [channel]: async (payload: unknown) => {
        const isHers = email?.startsWith("ada") === true;
        const told = await (reply as (payload: unknown) => unknown)(restore(payload));
        return SHARED.test(channel) ? told : rewrite(told, isHers);
      },
    } as Answers);
  fake.answer({
    "account.getStatus": () => ({
      ...{ state: email ? "signed-in" : "signed-out", persistence: "secure-store", message: "So it is." },
      ...(email && { user: { email } }),
    }),
  });
  window.location.hash = `/${route}`;
  openShell();
  await signIn("ada@example.org");
  // It asks above each screen whether it may write a file.
  await fake.bridge.agents.deviceRun({ goal: "Measure", egressCeiling: "cloud-ok" });
  act(() => fake.emit("history.changed", {}));
  for (const place of ["main", ".agent-runs"])
    await vi.waitFor(() => expect(listHers(place), place).not.toEqual([]));
  const pressed = new Set<string | null>();
  for (let rounds = 0; rounds < 3; rounds++) {
    for (const field of document.querySelectorAll<HTMLInputElement>("main input, main textarea"))
      if (/^(?:text|textarea)$/.test(field.type) && !field.value)
        fireEvent.change(field, { target: { value: "What is new?" } });
    for (const button of document.querySelectorAll<HTMLButtonElement>("main button:not([role=tab])")) {
      const name = button.getAttribute("aria-label") ?? button.textContent;
      if (!button.isConnected || button.disabled || pressed.has(name) || LEFT_ALONE.test(String(name)))
        continue;
      pressed.add(name);
      await act(async () => fireEvent.click(button));
    }
  }
  await signIn(undefined);
  await signIn("ben@example.org");
  await vi.waitFor(() => expect(listHers()).toEqual([]));
});
