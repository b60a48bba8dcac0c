import { createServer } from "vite";
import { root } from "./prepare.mjs";

/** Loads a TypeScript module that starts the service. That finds its areas with `import.meta.glob`, which is Vite's. */
export async function loadModule(path) {
  const vite = await createServer({
    root,
    configFile: false,
    appType: "custom",
    server: { middlewareMode: true, watch: null, ws: false },
    optimizeDeps: { noDiscovery: true },
  });
  return vite.ssrLoadModule(path);
}
