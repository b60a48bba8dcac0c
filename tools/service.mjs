/**
 * `npm run service`: the account service and its web app alone, for a server without a screen. With a command, as in
 * `npm run service -- remove ada@example.org`, it asks the running one instead.
 */
import { spawn } from "node:child_process";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { build } from "./build.mjs";
import { fail, prepare, root } from "./prepare.mjs";

const program = join(root, "dist/cloud/serve.js");
const command = process.argv.slice(2);
// The files of the running service stay as they are while it gets a command.
if (command.length === 0 || !existsSync(program)) {
  const { meanwhile } = await prepare({ forService: true });
  await meanwhile(() => build(["web", "cloud"])).catch(() =>
    fail("The service could not be built; the lines above say why."),
  );
}

const service = spawn(process.execPath, [program, ...command], { stdio: "inherit" });
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => service.kill("SIGTERM"));
service.on("exit", (code) => process.exit(code ?? 1));
