/*
 * Checks, against the real localStorage key, that a damaged Telegram record is repaired on reading
 * and that linking and unlinking write what a later read returns.
 */
import { expect, test } from "vitest";
import { linkTelegram, normalizeTelegramLink, readTelegramLink, unlinkTelegram } from "./telegram.ts";

/**
 * Must equal the key in telegram.ts, which is not exported. With another key the broken text below
 * would never be read, and the test would pass without proving anything.
 */
const KEY = "corvane.desktop.telegram.v1";

test("a stored record keeps only what is valid", () => {
  expect(
    normalizeTelegramLink({ scopes: ["ask", "root", "ask"], workspaceId: "  ", expiresInSeconds: "600" }),
  ).toMatchObject({ scopes: ["notifications", "ask"], workspaceId: "default", expiresInSeconds: null });
  localStorage.setItem(KEY, "no JSON");
  expect(readTelegramLink()).toEqual(normalizeTelegramLink({}));
});

test("linking records the consent, and unlinking forgets it", () => {
  linkTelegram({ workspaceId: "Harbour Library", scopes: ["ask"] });
  expect(readTelegramLink()).toMatchObject({
    connected: false,
    consentAccepted: true,
    workspaceId: "Harbour Library",
    scopes: ["notifications", "ask"],
    expiresInSeconds: 600,
  });
  unlinkTelegram();
  expect(readTelegramLink()).toMatchObject({
    consentAccepted: false,
    consentVersion: null,
    workspaceId: "default",
  });
});
