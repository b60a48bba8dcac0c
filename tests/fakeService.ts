/**
 * Answers the web app's requests in a test of failures and odd replies: "METHOD /path" to a body, an HTTP status, or
 * a function of the body. Other tests use the real service, see `testService.tsx`.
 */
import { vi } from "vitest";

type Answer = unknown | ((body: unknown, url: URL) => unknown);

export interface FakeService {
  /** "METHOD /path" of every request, in order. */
  calls: string[];
  bodies: unknown[];
  answers: Record<string, Answer>;
}

/** A request without an answer of its own gets 404, as a mistyped path would. */
export function fakeService(answers: Record<string, Answer> = {}): FakeService {
  const service: FakeService = { calls: [], bodies: [], answers };
  vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init = {}) => {
    const url = new URL(String(input), "http://localhost");
    const call = `${init.method ?? "GET"} ${url.pathname.replace(/^\/api/, "")}`;
    const body: unknown = init.body ? JSON.parse(String(init.body)) : undefined;
    service.calls.push(call);
    service.bodies.push(body);
    const answer = service.answers[call] ?? 404;
    const result = typeof answer === "function" ? await answer(body, url) : answer;
    const [status, content] =
      typeof result === "number" ? [result, { error: `status ${result}` }] : [200, result];
    return new Response(JSON.stringify(content), {
      status,
      headers: { "Content-Type": "application/json" },
    });
  });
  return service;
}
