/** Has the service put and delete an object in a bucket. A request that fails counts as a failed test. */
import { useState } from "react";
import type { SharedBucketInput, StorageTestResult } from "#common/api/settings/storage.ts";
import { errorText, useAction } from "#ui/index.ts";
import { testSharedBucket } from "../api.ts";

export function useConnectionTest() {
  const [result, setResult] = useState<StorageTestResult>();
  const { busy, run } = useAction();
  return {
    result,
    busy,
    clear: () => setResult(undefined),
    /** Without a bucket, the stored one is tested. */
    start: (bucket?: SharedBucketInput) =>
      run(async () => {
        setResult(undefined);
        const failed = (failure: unknown) =>
          ({ ok: false, error: errorText(failure, "Test failed") }) as const;
        setResult(await testSharedBucket(bucket ?? {}).catch(failed));
      }),
  };
}
