/*
 * Runs the share provider on a real store to see which paths it refuses before the store is asked.
 * Approval is a function that each test supplies, so the native picker is not needed. The checks
 * run in a fixed order, approval first, then credentials, then what other devices sent, and the
 * error code tells which one refused.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, relative } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createSharesStore } from "../files/sharesStore.ts";
import { receivedFolder } from "../paths.ts";
import { createSharesProvider } from "./shares.ts";

test("only a path that the user picked is shared, and none that holds credentials", async () => {
  const root = mkdtempSync(join(tmpdir(), "provider-"));
  onTestFinished(() => rmSync(root, { recursive: true }));
  mkdirSync(join(root, ".ssh"));
  for (const name of ["plan.txt", "other.txt", "id_key", ".ssh/known"]) writeFileSync(join(root, name), "");
  // The two sensitive files count as picked, so only the check for credentials can refuse them.
  const picked = ["plan.txt", "id_key", ".ssh/known"].map((name) => join(root, name));
  const provider = createSharesProvider({
    store: createSharesStore({ filePath: join(root, "shares.json") }),
    isPathApproved: (path) => picked.includes(path),
  });
  const create = (path: string) =>
    provider.createShare({ path, withHandle: "@river", expiresAt: "2999-01-01" });
  await expect(create(join(root, "other.txt"))).rejects.toMatchObject({ code: "PATH_NOT_SELECTED" });
  for (const name of ["id_key", ".ssh/known"])
    await expect(create(join(root, name)), name).rejects.toMatchObject({ code: "SENSITIVE_PATH" });
  // The picked paths are absolute, so this relative one passes only because it is resolved before
  // it is compared.
  const { shareId } = await create(relative(process.cwd(), join(root, "plan.txt")));

  const member = { shareId, memberId: "@river" };
  // `clearExpiry` wins over the date sent with it: the member ends up with no expiry.
  await provider.updateShareMember({
    ...member,
    readOnly: false,
    expiresAt: "2998-01-01",
    clearExpiry: true,
  });
  expect((await provider.getShare({ shareId })).members).toEqual([
    { memberId: "@river", handle: "@river", permission: "contribute" },
  ]);
});

test("what the other devices share is not given back to them, by itself or with the folder around it", async () => {
  vi.stubEnv("HOME", "/home/mara");
  onTestFinished(() => void vi.unstubAllEnvs());
  const provider = createSharesProvider({
    store: createSharesStore({ filePath: join(tmpdir(), "none", "shares.json") }),
    isPathApproved: () => true,
  });
  // The folder itself, the one around it and one inside it are all refused for the user's own
  // devices.
  for (const path of [receivedFolder(), dirname(receivedFolder()), join(receivedFolder(), "desk")])
    await expect(provider.createShare({ path, withHandle: "@my-devices" }), path).rejects.toMatchObject({
      code: "HOLDS_RECEIVED",
    });
});
