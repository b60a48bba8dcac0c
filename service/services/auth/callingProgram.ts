/** Names the program whose request is being served, for whatever the request sets off: its calls are booked under that name. */
import { AsyncLocalStorage } from "node:async_hooks";

const names = new AsyncLocalStorage<string | undefined>();

export const serveProgram = <Result>(name: string | undefined, serve: () => Result): Result =>
  name === undefined ? serve() : names.run(name, serve);

export const callingProgram = (): string | undefined => names.getStore();
