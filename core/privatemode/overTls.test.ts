import { execFile } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { expect, onTestFinished, test } from "vitest";
import { createTestCertificate, readCertificate } from "#node/vendors/testing/testCertificate.ts";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import { buildProgram } from "../shared/testing/testProgram.ts";

test("every vendor protocol answers over an encrypted connection, and only to who trusts it", async () => {
  const folder = mkdtempSync(join(tmpdir(), "tls-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const certificate = createTestCertificate(folder);
  const vendors = await startTestVendors(
    ({ protocol }) => `Twelve, says ${protocol}.`,
    readCertificate(certificate),
  );
  onTestFinished(vendors.stop);

  const program = await buildProgram(join(import.meta.dirname, "testing/overTls.child.ts"));
  const ask = (env: NodeJS.ProcessEnv) =>
    promisify(execFile)(
      process.execPath,
      [program, JSON.stringify({ hosts: vendors.hosts, azure: vendors.origins.azure, credential: TEST_KEY })],
      { env: { ...process.env, ...env } },
    );
  const { stdout } = await ask({ NODE_EXTRA_CA_CERTS: certificate.certFile });
  expect(stdout.trim().split("\n")).toEqual(
    ["openai", "anthropic", "google", "cohere", "azure"].map((protocol) => `Twelve, says ${protocol}.`),
  );
  await expect(ask({})).rejects.toThrow("PROVIDER_UNREACHABLE");
  expect(vendors.questions).toHaveLength(5);
});
