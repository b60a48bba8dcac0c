/// <reference types="vite/types/importMeta.d.ts" />
/** The service on a temporary folder, with sample accounts and a local test vendor. `npm run dev:sample` starts it. */

import { once } from "node:events";
import { DAY_MS } from "#common/periods.ts";
import { startTestVendors } from "#node/vendors/testing/testVendors.ts";
import type { ServiceOptions } from "#service/context.ts";
import { listen } from "#service/listen.ts";
import { createAccounts } from "#service/services/accounts.ts";
import { createAccountPeople } from "#service/services/people.ts";
import type { AddSamples, SampleScene } from "#service/testing/areaFixtures.ts";
import { register, startTestCloud } from "#service/testing/testCloud.ts";
import { encryptBlob } from "#src/lib/crypto/cipher.ts";
import { PASSWORD, testKeys } from "../accountKeys.ts";

/**
 * Vite fills this in and loads the modules at once, so an area joins the sample just by having
 * such a file.
 */
const areas = import.meta.glob<AddSamples>("../../service/areas/**/testing/samples.ts", {
  eager: true,
  import: "default",
});

/** The caller ends it with `stop`. */
export async function startSamples(options: Partial<ServiceOptions> = {}) {
  const vendors = await startTestVendors();
  let setBackMs = 0;
  const cloud = startTestCloud({
    vendorOrigins: vendors.origins,
    // Reads `setBackMs` anew at each call, which is how `daysAgo` moves the service's clock.
    now: () => Date.now() - setBackMs,
    ...options,
  });

  const { proof, vendorKey, encKey } = await testKeys();
  const ada = await register(cloud, "ada@example.org", proof);
  const ben = await register(cloud, "ben@example.org", proof);
  await register(cloud, "cleo@example.org", proof);
  // Cleo is left out and stays without a verified address or vendors' keys.
  for (const account of [ada, ben]) {
    cloud.use(createAccounts).setVerified(account.id);
    for (const vendor of ["anthropic", "openai", "mistral"])
      await account.post(`/v1/byok/${vendor}`, vendorKey);
  }
  const { team } = (await ada.post("/v1/people/CREATE_TEAM", { name: "Harbour Library" })).body;
  // Puts Ben into the team directly, without an invitation.
  cloud.use(createAccountPeople).members.add(team.id, ben.id, "member");
  const { project } = (await ada.post("/v1/projects", { title: "Reading room" })).body;

  const scene: SampleScene = {
    cloud,
    ada,
    ben,
    teamId: team.id,
    projectId: project.id,
    encryptForAda: (value) => encryptBlob(encKey, value),
    // Runs the work with the service's clock set back, so its records look old; 1.5 days are 36
    // hours. The clock is shared: calls must not overlap, and a nested one would leave the outer
    // at the present.
    async daysAgo(days, work) {
      setBackMs = Math.round(days * DAY_MS);
      try {
        return await work();
      } finally {
        setBackMs = 0;
      }
    },
  };
  // One after the other, because samples running together would shift each other's clock.
  for (const addSamples of Object.values(areas)) await addSamples(scene);
  return { ...scene, stop: () => Promise.all([cloud.close(), vendors.stop()]) };
}

/**
 * The address is built from `port` before the server listens, so it has to be a fixed number and
 * not 0.
 */
export async function serveSamples({ port, webFolder }: { port: number; webFolder: string }) {
  const webOrigin = `http://127.0.0.1:${port}`;
  const { cloud, stop } = await startSamples({ webOrigin, webFolder, env: process.env, log: console.log });
  const server = listen(cloud, port);
  // Rejects if the server reports an error first, such as a port in use.
  await once(server, "listening");
  console.log(`\nThe sample is at ${webOrigin}; its mails are at ${webOrigin}${cloud.localPath}`);
  console.log(`Sign in as ada@, ben@ or cleo@example.org with the password "${PASSWORD}".`);
  console.log(
    "Words in a prompt steer the test vendor: [[slow]], [[stall]], [[break]], [[refuse 429]] and more.",
  );
  return async () => {
    // `close` alone would wait for open connections, such as a browser's event stream, so they are
    // ended before the service stops.
    server.close().closeAllConnections();
    await stop();
  };
}
