/** For tests: people with an account at a test service, each with a real daemon and a signed-in browser. */
import { expect, onTestFinished } from "vitest";
import { startTestDaemon } from "#daemon/testing/testDaemon.ts";
import {
  desktopTokens,
  register,
  startTestCloud,
  type TestAccount,
  type TestCloud,
} from "#service/testing/testCloud.ts";

/** A service that closes with the test, after the computers that were started later. */
export function startService(...options: Parameters<typeof startTestCloud>): TestCloud {
  const cloud = startTestCloud(...options);
  onTestFinished(() => cloud.close());
  return cloud;
}

/**
 * A computer that is not signed in yet. `owner` is the name for a new account, or an existing account for its
 * second computer. The daemon stops with the test, and must have logged nothing.
 */
export async function startComputer(cloud: TestCloud, owner: string | TestAccount = "ada") {
  const daemon = await startTestDaemon();
  onTestFinished(async () => {
    await daemon.stop();
    expect(daemon.logged).toEqual([]);
  });
  const browser = typeof owner === "string" ? await register(cloud, `${owner}@example.org`) : owner;
  const line = await cloud.openLine();
  return {
    daemon,
    browser,
    line,
    /** Signs in to the owner's account, or to another one. */
    signIn: async (account: TestAccount = browser) =>
      daemon.signIn(line.origin, await desktopTokens(account)),
    signOut: () => daemon.client.request("LOGOUT"),
  };
}

export type Computer = Awaited<ReturnType<typeof startComputer>>;

/** A new service and a computer that is signed in to it and has run its first pass. */
export async function startSignedIn(...options: Parameters<typeof startTestCloud>) {
  const cloud = startService(...options);
  const computer = await startComputer(cloud);
  await computer.signIn();
  await computer.daemon.syncAccount();
  return { cloud, ...computer };
}
