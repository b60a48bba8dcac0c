/** For tests: a certificate for 127.0.0.1, which a process trusts with NODE_EXTRA_CA_CERTS. */
import { execFileSync } from "node:child_process";
import { readFileSync } from "node:fs";
import { join } from "node:path";

/**
 * The folder must exist and openssl must be installed. A failed run throws, but its own output is
 * discarded.
 */
export function createTestCertificate(folder: string): { certFile: string; keyFile: string } {
  const [keyFile, certFile] = [join(folder, "key.pem"), join(folder, "cert.pem")];
  const kind = ["-x509", "-newkey", "ec", "-pkeyopt", "ec_paramgen_curve:P-256", "-nodes", "-days", "2"];
  // For an address given as an IP, clients look at the alternative names and not at the CN, so
  // without this entry the certificate would not match 127.0.0.1.
  const name = ["-subj", "/CN=vendors", "-addext", "subjectAltName=IP:127.0.0.1"];
  execFileSync("openssl", ["req", ...kind, "-keyout", keyFile, "-out", certFile, ...name], {
    stdio: "ignore",
  });
  return { certFile, keyFile };
}

export const readCertificate = ({ certFile, keyFile }: { certFile: string; keyFile: string }) => ({
  key: readFileSync(keyFile, "utf8"),
  cert: readFileSync(certFile, "utf8"),
});
