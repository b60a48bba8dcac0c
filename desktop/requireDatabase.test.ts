/*
 * Gives `requireDatabase` an opener that fails as a binary for another Node.js version does, and
 * expects an error with folder and command.
 */
import { expect, test } from "vitest";
import { requireDatabase } from "./requireDatabase.ts";

test("a start after an update of Node.js says what to do", () => {
  const open = () => {
    throw new Error("It was compiled against a different Node.js version using NODE_MODULE_VERSION 115.");
  };
  expect(() => requireDatabase("/home/ada/corvane", open)).toThrow(
    /in \/home\/ada\/corvane and type "npm start"/,
  );
});
