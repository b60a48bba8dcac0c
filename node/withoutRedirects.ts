/**
 * A fetch that fails at a redirect, which would carry a key or token to another host. It stands in for
 * `redirect: "error"`, with which Node.js 20 loses the request's signal at the next garbage collection: a reply that
 * has begun could then be neither stopped nor timed out.
 */
export const withoutRedirects =
  (send: (url: string, init: RequestInit) => Promise<Response>) =>
  async (url: string, init: RequestInit): Promise<Response> => {
    const response = await send(url, { ...init, redirect: "manual" });
    if (![301, 302, 303, 307, 308].includes(response.status)) return response;
    await response.body?.cancel();
    throw new TypeError("The server answered with a redirect.");
  };
