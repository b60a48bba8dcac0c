/**
 * The frame, loaded on demand so that the sign-in page need not carry it. It does not use Suspense: React holds a
 * fallback for 300 ms, and the page inside the frame has a wait of its own.
 */
import { useLoad } from "#ui/index.ts";
import { fetchCode } from "../../lib/lazyPage.ts";
import { FrameOutline } from "../FrameOutline.tsx";
import { MissingCode } from "../MissingCode.tsx";

export async function loadShell() {
  const module = await fetchCode(() => import("./AppShell.tsx"));
  // A load that was cancelled ends without a module; the error boundaries know it by this text.
  if (!module) throw new Error("ChunkLoadError: the frame did not arrive.");
  return { AppShell: module.AppShell };
}

export function LazyShell() {
  const { data, error, loading, reload } = useLoad(loadShell);
  if (data) return <data.AppShell />;
  return error && !loading ? <MissingCode onRetry={reload} /> : <FrameOutline />;
}
