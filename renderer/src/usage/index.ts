/**
 * The usage bar. A screen gives it a context and, unless it shows a conversation, its own registry, presets and
 * storage key.
 */
export * from "./chatTiles.ts";
export * from "./filesTiles.ts";
export * from "./prefs.ts";
export * from "./tiles.ts";
export { UsageBar } from "./UsageBar.tsx";
