/** Loads a module that starts the service. The service finds its areas with `import.meta.glob`, which needs Vite. */
import { join } from "node:path";
import { createServer } from "vite";

/** `path` begins at the repository's root. */
export async function importWithVite<Module>(path: string): Promise<Module> {
  const vite = await createServer({
    root: join(import.meta.dirname, "../.."),
    configFile: false,
    appType: "custom",
    server: { middlewareMode: true, watch: null, ws: false },
    optimizeDeps: { noDiscovery: true },
  });
  // What the service imports only once it needs it still comes from here.
  process.once("beforeExit", () => void vite.close());
  return (await vite.ssrLoadModule(path)) as Module;
}
