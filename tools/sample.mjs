/** `npm run dev:sample`: builds the web app and serves it with sample data, on CORVANE_CLOUD_PORT or 4000. */
import { join } from "node:path";
import { build } from "./build.mjs";
import { loadModule } from "./loadModule.mjs";
import { root } from "./prepare.mjs";

await build(["web"]);
const { serveSamples } = await loadModule("/tests/sample/serve.ts");
const port = Number(process.env.CORVANE_CLOUD_PORT || 4000);
const stop = await serveSamples({ port, webFolder: join(root, "dist/web") });
for (const signal of ["SIGINT", "SIGTERM"]) process.once(signal, () => stop().finally(() => process.exit(0)));
