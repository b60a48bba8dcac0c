/**
 * What an area contributes to the access test (`testing/access.ts`) and to the sample data (`testing/samples.ts`),
 * as the default export of those files. Both are found by their names.
 */
import type { TestAccount, TestCloud } from "./testCloud.ts";

export interface AccessScene {
  readonly cloud: TestCloud;
  readonly owner: TestAccount;
  /** To be put into everything that the owner makes. No reply to a stranger may hold it. */
  readonly secret: string;
}

export interface AccessFixture {
  /** The beginnings of the paths that these ids and fields are for. */
  readonly paths: readonly string[];
  /** What the stranger tries as each parameter of those paths, in every combination. */
  readonly ids: readonly string[];
  /** Sent as the query or the body. It should pass the contracts, or the rights are never reached. */
  readonly fields?: (id: string) => Record<string, unknown>;
}

export type CreateAccessFixture = (scene: AccessScene) => AccessFixture | Promise<AccessFixture>;

export interface SampleScene {
  readonly cloud: TestCloud;
  /** Ada is the administrator and has most of the data; Ben is in her team; Cleo's account stays empty. */
  readonly ada: TestAccount;
  readonly ben: TestAccount;
  readonly teamId: string;
  /** Ada's own project. */
  readonly projectId: string;
  /** Under her content key, as her browser would. */
  encryptForAda(value: unknown): Promise<string>;
  /** Runs the work with the service's clock set back. */
  daysAgo<T>(days: number, work: () => T | Promise<T>): Promise<T>;
}

export type AddSamples = (scene: SampleScene) => unknown;
