/**
 * One client for each namespace of the bridge. They keep nothing, retry nothing and catch nothing: a failed call
 * throws a ClientError with a sentence for the user, and the screen decides what to do with it.
 */
export { ClientError, desktopBridge, type Payload, type Result } from "./call.ts";
export * from "./windowClients.ts";
export * from "./workspaceClients.ts";
