/** For tests: programs of their own, also such as are killed at a random moment to see what they leave behind. */
import { spawn } from "node:child_process";
import { basename, join } from "node:path";
import { build } from "esbuild";

/** Plain JavaScript starts several times faster than what a loader has to translate first. */
export async function buildProgram(entry: string): Promise<string> {
  const outfile = join(
    import.meta.dirname,
    `../../../node_modules/.cache/${basename(entry).replace(/\.ts$/, ".mjs")}`,
  );
  await build({
    entryPoints: [entry],
    outfile,
    bundle: true,
    external: ["sodium-native", "@napi-rs/keyring", "better-sqlite3", "sqlite-vec"],
    // Some packages still ask for others in the old way.
    banner: {
      js: 'import { createRequire } from "node:module"; const require = createRequire(import.meta.url);',
    },
    minify: true,
    platform: "node",
    format: "esm",
  });
  return outfile;
}

/**
 * The program says "ready" first. In every other round it is not killed before it has said one thing more. Gives
 * what it had said by then.
 */
export function runAndKill(
  program: string,
  input: Record<string, unknown> & { round: number },
): Promise<string[]> {
  const child = spawn(process.execPath, [program, JSON.stringify(input)], {
    stdio: ["ignore", "pipe", "inherit"],
  });
  let said = "";
  let isDoomed = false;
  child.stdout.on("data", (text) => {
    said += text;
    if (isDoomed || said.split("\n").length < 2 + (input.round % 2)) return;
    isDoomed = true;
    setTimeout(() => child.kill("SIGKILL"), Math.random() * 60);
  });
  return new Promise((resolve, reject) => {
    child.on("close", (code, signal) =>
      signal === "SIGKILL" ? resolve(said.split("\n").slice(1, -1)) : reject(new Error(`Ended with ${code}`)),
    );
  });
}
