import { execFile, execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { expect, onTestFinished, test } from "vitest";
import { buildProgram } from "../shared/testProgram.ts";
import { startTestVendors, TEST_KEY } from "../shared/vendors/testVendors.ts";

test("every family of vendors answers over an encrypted connection, and only to who trusts it", async () => {
  const folder = mkdtempSync(join(tmpdir(), "tls-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  const [key, cert] = [join(folder, "key.pem"), join(folder, "cert.pem")];
  const name = ["-subj", "/CN=vendors", "-addext", "subjectAltName=IP:127.0.0.1"];
  const request = [
    "req",
    "-x509",
    "-newkey",
    "ec",
    "-pkeyopt",
    "ec_paramgen_curve:P-256",
    "-nodes",
    "-days",
    "2",
  ];
  execFileSync("openssl", [...request, "-keyout", key, "-out", cert, ...name], { stdio: "ignore" });
  const vendors = await startTestVendors(({ family }) => `Twelve, says ${family}.`, {
    key: readFileSync(key, "utf8"),
    cert: readFileSync(cert, "utf8"),
  });
  onTestFinished(vendors.stop);

  const program = await buildProgram(join(import.meta.dirname, "overTls.child.ts"));
  const ask = (env: NodeJS.ProcessEnv) =>
    promisify(execFile)(
      process.execPath,
      [program, JSON.stringify({ origin: vendors.origins.openai, credential: TEST_KEY })],
      { env: { ...process.env, ...env } },
    );
  const { stdout } = await ask({ NODE_EXTRA_CA_CERTS: cert });
  expect(stdout.trim().split("\n")).toEqual(
    ["openai", "anthropic", "google", "cohere", "azure"].map((family) => `Twelve, says ${family}.`),
  );
  await expect(ask({})).rejects.toThrow("PROVIDER_UNREACHABLE");
  expect(vendors.questions).toHaveLength(5);
});
