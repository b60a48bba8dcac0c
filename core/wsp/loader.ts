/** Takes the peer engine from the launcher when it is first needed; one load serves everybody. */
import { CodedError } from "#node/errors.ts";
import type { PeerEngine, PeerEngineSource } from "./engineTypes.ts";

export type LoadWsp3 = () => Promise<PeerEngine>;

export function createWsp3Loader(source: PeerEngineSource | undefined): LoadWsp3 {
  let loading: Promise<PeerEngine> | undefined;
  return () => {
    loading ??= (async () => {
      try {
        if (!source) throw new Error("No engine was handed in.");
        return await source();
      } catch (cause) {
        loading = undefined;
        throw new CodedError("WSP_UNAVAILABLE", "The WSP/3 engine is not installed in this build.", {
          cause,
        });
      }
    })();
    return loading;
  };
}
