/*
 * Seals a text for one account, then opens it through encryption services built anew on the same
 * database and key file, which stands for a restart.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { register, startTestCloud } from "../testing/testCloud.ts";
import { createEncryption } from "./encryption.ts";

test("a text opens for its account alone, also after a restart, and never without the master key", async () => {
  const cloud = startTestCloud();
  onTestFinished(() => cloud.close());
  const [ada, ben] = [await register(cloud, "ada@example.org"), await register(cloud, "ben@example.org")];
  const sealed = cloud.use(createEncryption).encrypt(ada.id, "The gate sticks.");
  expect(sealed.includes("gate")).toBe(false);

  // Calling `createEncryption` directly builds everything again, so the master key is read from
  // its file each time.
  const restart = () => cloud.use((context) => createEncryption(context));
  expect(restart().decrypt(ada.id, sealed)).toBe("The gate sticks.");
  expect(() => restart().decrypt(ben.id, sealed)).toThrow();
  // The database still holds data sealed under this key, so the next start must refuse instead of
  // writing a new one.
  rmSync(join(cloud.folder, "master.key"));
  expect(restart).toThrow(/master.key is missing/);
});
