/** `npm run service`: the account service and its web app alone, for a server without a screen. */
import { spawn } from "node:child_process";
import { join } from "node:path";
import { build } from "./build.mjs";
import { fail, prepare, root } from "./prepare.mjs";

prepare({ forService: true });
await build(["web", "cloud"]).catch(() => fail("The service could not be built; the lines above say why."));

const service = spawn(process.execPath, [join(root, "dist/cloud/serve.js")], { stdio: "inherit" });
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => service.kill("SIGTERM"));
service.on("exit", (code) => process.exit(code ?? 1));
