/**
 * Stands in for the model hub with a tiny model that knows "John", "Acme" and "London". Only for walks that need it: a
 * browser whose requests are looked through caches no file, and loads the whole app anew for each page.
 */
import type { BrowserContext } from "@playwright/test";
import { tinyEntityModel } from "#service/services/names/testing/tinyEntityModel.ts";

export const ENTITY_MODEL_FILES = /^https:\/\/huggingface\.co\/.*\/resolve\/main\//;

export const serveEntityModel = (context: BrowserContext) =>
  context.route(ENTITY_MODEL_FILES, (route) =>
    route.fulfill({
      headers: { "Access-Control-Allow-Origin": "*" },
      body: tinyEntityModel[route.request().url().replace(ENTITY_MODEL_FILES, "")] ?? "",
    }),
  );
