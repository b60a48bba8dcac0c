/** Page tests against the real service in memory: the page's `fetch` reaches it, and it reaches a test vendor. */
import { render } from "@testing-library/react";
import type { ReactNode } from "react";
import { MemoryRouter, Route, Routes } from "react-router";
import { onTestFinished, vi } from "vitest";
import { startTestVendors, TEST_KEY } from "#node/vendors/testing/testVendors.ts";
import type { ServiceOptions } from "#service/context.ts";
import { register, startTestCloud, type TestAccount, WEB } from "#service/testing/testCloud.ts";
import { clearEncryptionKey, setEncryptionKey } from "#src/lib/crypto/contentKey.ts";
import { UserModeProvider } from "#src/lib/preferences/userMode.tsx";
import { requestCache } from "#src/lib/requestCache.ts";
import { authStore } from "#src/lib/stores/auth.ts";
import { clearVendorKeys, setVendorKey } from "#src/lib/vault/vendorKeys.ts";

/**
 * A browser ends what it reads as soon as the page wants no more of it. Here the service has to hear of that, and the signal
 * that it got can be gone by then, with the request that nobody holds any more.
 */
function endWith(signal: AbortSignal | null | undefined, reply: Response): Response {
  if (!signal || !reply.body || !reply.headers.get("content-type")?.includes("event-stream")) return reply;
  const { readable, writable } = new TransformStream<Uint8Array, Uint8Array>();
  void reply.body.pipeTo(writable, { signal }).catch(() => {});
  return new Response(readable, reply);
}

/** Call it inside a test or `beforeEach`; it cleans up after itself. The page is signed in as `account`, an admin. */
export async function startTestService(options: Partial<ServiceOptions> = {}) {
  const vendors = await startTestVendors();
  const cloud = startTestCloud({ vendorOrigins: vendors.origins, ...options });
  const account = await register(cloud, "ada@example.org");
  let current = account;
  /** "METHOD /path" of every request of the page, in order. */
  const requests: string[] = [];
  const failures = new Map<string, number>();
  const underway = new Set<Promise<Response>>();
  const held = new Map<string, Promise<void>>();
  let hasEnded = false;

  const networkFetch = globalThis.fetch;
  const spy = vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init = {}) => {
    const url = new URL(input instanceof Request ? input.url : String(input), WEB);
    // The service's own requests, to the test vendor.
    if (url.origin !== WEB) return networkFetch(input, init);
    const request = `${init.method ?? "GET"} ${url.pathname.replace(/^\/api/, "")}`;
    requests.push(request);
    const hold = [...held].find(([start]) => request.startsWith(start));
    held.delete(hold?.[0] ?? "");
    await hold?.[1];
    const status = hasEnded ? 503 : failures.get(request);
    if (status) return Response.json({ error: "test_failure", message: "That did not work." }, { status });
    const headers = new Headers(init.headers);
    headers.set("cookie", current.cookieHeader());
    const reply = Promise.resolve(cloud.request(url.href, { ...init, headers } as RequestInit)).then(
      (reply) => endWith(init.signal, reply),
    );
    underway.add(reply);
    return reply.finally(() => underway.delete(reply));
  });

  function signOut(): void {
    authStore.setState({ user: null, isLoggedIn: false, bootChecked: false });
    requestCache.clear();
    clearVendorKeys();
  }

  /** Makes the page another account's, with a content key of its own. */
  async function signInAs(next: TestAccount): Promise<void> {
    signOut();
    current = next;
    authStore.getState().login((await next.get("/v1/auth/me")).body.user);
    setEncryptionKey(crypto.getRandomValues(new Uint8Array(32)));
  }

  onTestFinished(async () => {
    hasEnded = true;
    signOut();
    await Promise.all([clearEncryptionKey(), vendors.stop()]);
    await Promise.allSettled(underway);
    await cloud.close();
    spy.mockRestore();
  });
  await signInAs(account);

  return {
    cloud,
    vendors,
    account,
    requests,
    signInAs,
    /** Gives the page the test vendor's key for these vendors. */
    addVendorKeys(...ids: string[]): void {
      for (const id of ids) setVendorKey(id, TEST_KEY);
    },
    /** Waits until no request of the page is under way. */
    async settle(): Promise<void> {
      while (underway.size > 0) await Promise.allSettled(underway);
    },
    /** The next request that begins so waits until the returned function is called. */
    hold(start: string): () => void {
      let goOn = () => {};
      held.set(
        start,
        new Promise((resolve) => {
          goOn = resolve;
        }),
      );
      return () => goOn();
    },
    /** Answers "METHOD /path" with this status until the returned function is called. */
    fail(request: string, status = 500): () => void {
      failures.set(request, status);
      return () => void failures.delete(request);
    },
  };
}

export type TestService = Awaited<ReturnType<typeof startTestService>>;

/** Draws a page at an address; `path` is its route, for pages that read parameters. */
export const renderPage = (page: ReactNode, { at = "/", path = "*" } = {}) =>
  render(
    <MemoryRouter initialEntries={[at]}>
      <UserModeProvider>
        <Routes>
          <Route path={path} element={page} />
          {path !== "*" && <Route path="*" element={null} />}
        </Routes>
      </UserModeProvider>
    </MemoryRouter>,
  );
