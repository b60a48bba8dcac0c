/** What one piece of work, such as a routine's run, may pay for all of its questions together, and has paid. */
import { AsyncLocalStorage } from "node:async_hooks";

export interface Purse {
  readonly limitUsd: number;
  spentUsd: number;
}

const purses = new AsyncLocalStorage<Purse>();

/** Whatever the work asks of a model, a search of the web included, is paid from the purse. */
export const payFrom = <Result>(purse: Purse, work: () => Result): Result => purses.run(purse, work);

/** That of the work that asks now. */
export const findPurse = (): Purse | undefined => purses.getStore();
