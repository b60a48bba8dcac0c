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
  try {
    return (await vite.ssrLoadModule(path)) as Module;
  } finally {
    await vite.close();
  }
}
