import { expect, test, vi } from "vitest";
import { requireDatabase } from "./requireDatabase.ts";

vi.mock("better-sqlite3", () => ({
  default: class {
    constructor() {
      throw new Error("It was compiled against a different Node.js version using NODE_MODULE_VERSION 115.");
    }
  },
}));

test("a start after an update of Node.js says what to do", () => {
  expect(() => requireDatabase("/home/ada/corvane")).toThrow(/in \/home\/ada\/corvane and type "npm start"/);
});
