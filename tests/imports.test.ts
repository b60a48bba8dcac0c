/** Holds the import rules of CONTRIBUTING.md. Import cycles are left to the linter. */
import { readdirSync, readFileSync } from "node:fs";
import { posix } from "node:path";
import { expect, test } from "vitest";

interface Import {
  readonly from: string;
  /** A path from the repository's root, or a package's name. */
  readonly to: string;
  /** Written from the importing file, and not as `#common/text.ts`. */
  readonly isRelative: boolean;
  readonly typesOnly: boolean;
  readonly isDynamic: boolean;
}

/** Each folder of the product, and the others that it may import. */
const LAYERS: Readonly<Record<string, readonly string[]>> = {
  common: [],
  node: ["common"],
  core: ["common", "node"],
  desktop: ["common", "node", "core"],
  daemon: ["common", "node"],
  cli: ["common", "node", "daemon"],
  service: ["common", "node"],
  ui: ["common"],
  src: ["common", "ui"],
  renderer: ["common", "ui"],
};
const ROOT = new URL("../", import.meta.url);
const NOT_SHIPPED = /\.test\.|\.config\.|\/testing\/|^renderer\/dev\//;
const IMPORT = /^(?:import|export) (type )?(?:[\w\s{},*$]+ from )?"([^"]+)"|\b(import)\(\s*"([^"]+)"/gm;

const readImports = (from: string): Import[] =>
  Array.from(readFileSync(new URL(from, ROOT), "utf8").matchAll(IMPORT), ([, type, path, call, lazyPath]) => {
    const to = path ?? lazyPath ?? "";
    const isRelative = to.startsWith(".");
    return {
      from,
      to: isRelative ? posix.join(posix.dirname(from), to) : to.replace(/^#/, ""),
      isRelative,
      typesOnly: Boolean(type),
      isDynamic: Boolean(call),
    };
  });

const files = Object.keys(LAYERS)
  .flatMap((layer) =>
    readdirSync(new URL(layer, ROOT), { recursive: true, encoding: "utf8" }).map(
      (file) => `${layer}/${file}`,
    ),
  )
  .filter((file) => /\.tsx?$/.test(file));
const imports = files.filter((file) => !NOT_SHIPPED.test(file)).flatMap(readImports);

const findLayer = (path: string) => /^(\w+)\/.*\.(tsx?|css|json)$/.exec(path)?.[1] ?? "";
const findArea = (path: string) => /^(src\/pages|service\/areas)\/[^/]+\//.exec(path)?.[0];

const isBridgeType = ({ from, to, typesOnly }: Import) =>
  typesOnly && from.startsWith("renderer/") && to.startsWith("core/bridge/");
/** One table gives the application and the daemon the types of what passes between them. */
const isCommandTable = ({ from, to, typesOnly }: Import) =>
  typesOnly && from.startsWith("daemon/") && to === "core/runtime/daemonCommands.ts";
const isDaemonClient = ({ from, to }: Import) =>
  from.startsWith("cli/") && to === "core/runtime/driftwellIpcClient.ts";
const isPageAsTab = ({ to, isDynamic }: Import) => isDynamic && /^src\/pages\/[^/]+\/[A-Z]\w+\.tsx$/.test(to);

/** Each rule, and how to tell an import that breaks it. */
const RULES: Record<string, (edge: Import) => boolean> = {
  "a folder imports only the layers below it": (edge) => {
    const [from, to] = [findLayer(edge.from), findLayer(edge.to)];
    if (to === "" || to === from || LAYERS[from]?.includes(to)) return false;
    return !isBridgeType(edge) && !isDaemonClient(edge) && !isCommandTable(edge);
  },
  "an import from another folder begins with that folder's name": ({ from, to, isRelative }) =>
    isRelative && findLayer(to) !== findLayer(from) && findLayer(to) !== "",
  "common needs neither Node.js nor React": ({ from, to }) =>
    from.startsWith("common/") && /^(node:|react)/.test(to),
  "an area is imported by the router only, or as a whole page in a tab": (edge) =>
    findArea(edge.to) !== undefined &&
    findArea(edge.to) !== findArea(edge.from) &&
    !/^src\/app\/(AppRoutes\.tsx|lazyPages\.ts)$/.test(edge.from) &&
    !isPageAsTab(edge),
  "pages and what they share do not import the frame": ({ from, to }) =>
    /^src\/(pages|components|lib|theme)\//.test(from) && to.startsWith("src/app/"),
  "the clients take only types from a contract, so zod stays out of the browser": ({ from, to, typesOnly }) =>
    /^(src|renderer|ui)\//.test(from) && /^(common\/api\/(?!contract\.ts)|zod$)/.test(to) && !typesOnly,
  "the product imports no test helper": ({ to }) => to.includes("/testing/"),
};

test("the imports are found", () => {
  expect(imports).toContainEqual(
    expect.objectContaining({ from: "desktop/application.ts", to: "core/main.ts" }),
  );
});

test.for(Object.entries(RULES))("%s", ([, breaksRule]) => {
  expect(imports.filter(breaksRule).map(({ from, to }) => `${from} imports ${to}`)).toEqual([]);
});

// The files of a worker share their modules (vitest.config.ts): whichever file loads one first decides which version all get.
test("no test replaces a module: it hands the code another collaborator", () => {
  const replaces = (file: string) => /^vi\.(?:do)?[mM]ock\(/m.test(readFileSync(new URL(file, ROOT), "utf8"));
  expect(files.filter(replaces)).toEqual([]);
});
