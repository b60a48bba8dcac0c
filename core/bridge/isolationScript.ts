/**
 * The script that gives the window's page its one way to the core process, the object `corvaneDesktop`. It
 * runs where no module can be loaded, so it is written out as text, with the contract's names in it.
 */
import type { IsolationApi } from "../shell/types.ts";
import { EVENT_CHANNEL_PREFIX, listEvents, subscribeMethodName } from "./contract/events.ts";
import { BRIDGE_VERSION, type CorvaneDesktop, listMethods } from "./contract.ts";

/** Text that sees only `shell`. Every subscription gets a listener of its own, so that each ends by itself. */
export function buildIsolationScript(): string {
  const methodChannels: { [namespace: string]: string[] } = {};
  for (const { namespace, method } of listMethods()) {
    methodChannels[namespace] ??= [];
    methodChannels[namespace].push(method);
  }
  const eventChannels = Object.fromEntries(
    listEvents().map(({ channel }) => [
      channel,
      { namespace: channel.slice(0, channel.indexOf(".")), subscriber: subscribeMethodName(channel) },
    ]),
  );
  return `"use strict";
{
  const METHOD_CHANNELS = ${JSON.stringify(methodChannels)};
  const EVENT_CHANNELS = ${JSON.stringify(eventChannels)};
  const bridge = { bridgeVersion: ${BRIDGE_VERSION} };
  for (const [namespace, methods] of Object.entries(METHOD_CHANNELS)) {
    bridge[namespace] = {};
    for (const method of methods)
      bridge[namespace][method] = (payload) => shell.invoke(namespace + "." + method, payload);
  }
  for (const [channel, { namespace, subscriber }] of Object.entries(EVENT_CHANNELS)) {
    bridge[namespace] ??= {};
    bridge[namespace][subscriber] = (listener) =>
      shell.on(${JSON.stringify(EVENT_CHANNEL_PREFIX)} + channel, (payload) => listener(payload));
  }
  shell.expose("corvaneDesktop", bridge);
}
`;
}

/** The same object without a shell, over any transport. */
export function buildBridgeSurface(
  invoke: IsolationApi["invoke"],
  subscribe: IsolationApi["on"],
): CorvaneDesktop {
  let surface: object | undefined;
  const shell: IsolationApi = {
    invoke,
    on: subscribe,
    expose: (_name, api) => {
      surface = api;
    },
  };
  new Function("shell", buildIsolationScript())(shell);
  return surface as CorvaneDesktop;
}
