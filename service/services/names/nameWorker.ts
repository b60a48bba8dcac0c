/** The thread in which the model runs that finds names. `nameFinder.ts` starts it, sends one text at a time and ends it. */
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { parentPort, workerData } from "node:worker_threads";
import { env } from "onnxruntime-web/wasm";
import { createEntityModel } from "#common/redaction/names/entityModel.ts";

const RUNTIME = "ort-wasm-simd-threaded.wasm";
/** The build puts it beside this script. */
const beside = fileURLToPath(new URL(RUNTIME, import.meta.url));
env.wasm.wasmBinary = await readFile(
  existsSync(beside) ? beside : createRequire(import.meta.url).resolve(`onnxruntime-web/${RUNTIME}`),
);
const findNames = await createEntityModel((path) => readFile(join(workerData as string, path)));

parentPort?.on("message", (text: string) => {
  findNames(text).then(
    (result) => parentPort?.postMessage({ result }),
    (failure) => parentPort?.postMessage({ failure: String(failure) }),
  );
});
