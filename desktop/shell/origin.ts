/**
 * The two https origins that exist only inside the application: the window's page, and the web app that it
 * frames. Both are answered from the packaged files. Two of them, because pages of one origin could reach
 * each other's scripts, and the framed app must not reach the bridge.
 */
import { readFile } from "node:fs/promises";
import { extname, join, resolve, sep } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { relativePathWithin } from "#node/relativePathWithin.ts";

export interface LocalAnswer {
  status: number;
  headers: [string, string][];
  body: Buffer;
}

export interface Origins {
  readonly window: string;
  readonly web: string;
  owns(url: string): boolean;
  answer(url: string, isDocument: boolean): Promise<LocalAnswer>;
  /** The file address that the core process knows a packaged page by. Other addresses stay as they are. */
  toPublic(url: string): string;
  /** The address under which the browser loads a packaged file; undefined outside the folder. */
  toBrowser(file: string): string | undefined;
}

const WEB_APP = "vendor-spa";

const toUrlPath = (path: string) => path.split(sep).map(encodeURIComponent).join("/");

const TYPES: Record<string, string> = {
  ".css": "text/css; charset=utf-8",
  ".html": "text/html; charset=utf-8",
  ".ico": "image/x-icon",
  ".jpg": "image/jpeg",
  ".js": "text/javascript; charset=utf-8",
  ".json": "application/json",
  ".map": "application/json",
  ".mjs": "text/javascript; charset=utf-8",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".txt": "text/plain; charset=utf-8",
  ".wasm": "application/wasm",
  ".webmanifest": "application/manifest+json",
  ".webp": "image/webp",
  ".woff": "font/woff",
  ".woff2": "font/woff2",
};

export function createOrigins({
  site,
  rendererFolder,
  apiOrigin,
}: {
  site: string;
  rendererFolder: string;
  /** The cloud service that the framed web app belongs to. */
  apiOrigin?: string;
}): Origins {
  const windowFolder = resolve(rendererFolder);
  const webFolder = join(windowFolder, WEB_APP);
  const window = `https://desktop.${site}`;
  const web = `https://web.${site}`;
  const folderOf = (url: URL) =>
    url.origin === window ? windowFolder : url.origin === web ? webFolder : undefined;

  /** The packaged file that an address names; undefined for what lies outside its folder. */
  const fileOf = (url: URL): string | undefined => {
    const folder = folderOf(url);
    if (!folder) return undefined;
    try {
      const file = resolve(folder, `.${decodeURIComponent(url.pathname)}`);
      return file.startsWith(folder + sep) ? file : undefined;
    } catch {
      return undefined;
    }
  };
  const plain = (status: number, headers: [string, string][] = []): LocalAnswer => ({
    status,
    headers: [["content-type", "text/plain; charset=utf-8"], ...headers],
    body: Buffer.from(status === 404 ? "Not found" : ""),
  });
  const page = (file: string, body: Buffer): LocalAnswer => ({
    status: 200,
    headers: [
      ["content-type", TYPES[extname(file).toLowerCase()] ?? "application/octet-stream"],
      ["x-content-type-options", "nosniff"],
      // Gives the framed app a process of its own.
      ["origin-agent-cluster", "?1"],
    ],
    body,
  });

  /** The packaged web app learns only here which service it talks to. */
  const webPage = (file: string, body: Buffer) =>
    page(
      file,
      apiOrigin && extname(file) === ".html"
        ? Buffer.from(
            body.toString().replace("<head>", `<head><meta name="corvane-api" content="${apiOrigin}">`),
          )
        : body,
    );

  return {
    window,
    web,
    owns: (url) => url.startsWith(`${window}/`) || url.startsWith(`${web}/`),
    async answer(address, isDocument) {
      const url = new URL(address);
      const file = fileOf(url);
      // The resolved file decides, not the address: no spelling may load the web app under the window's origin.
      const inWebApp = url.origin === window && file ? relativePathWithin(webFolder, file) : undefined;
      if (inWebApp !== undefined)
        return plain(307, [["location", `${web}/${toUrlPath(inWebApp)}${url.search}`]]);
      const body = file && (await readFile(file).catch(() => undefined));
      if (body) return url.origin === web ? webPage(file, body) : page(file, body);
      // The web app changes its address as it goes; a reload then asks for a page that is no file.
      const start = join(webFolder, "index.html");
      const app = url.origin === web && isDocument && (await readFile(start).catch(() => undefined));
      if (app) return webPage(start, app);
      // The browser asks for this one by itself; a page without an icon has no fault to report.
      return plain(url.pathname === "/favicon.ico" ? 204 : 404);
    },
    toPublic(address) {
      if (!URL.canParse(address)) return address;
      const url = new URL(address);
      const file = fileOf(url);
      return file ? `${pathToFileURL(file)}${url.search}${url.hash}` : address;
    },
    toBrowser(file) {
      const path = relativePathWithin(windowFolder, file);
      return path ? `${window}/${toUrlPath(path)}` : undefined;
    },
  };
}

/** A local file as path or `file:` address. */
export const pathOf = (file: string): string => (file.startsWith("file:") ? fileURLToPath(file) : file);
