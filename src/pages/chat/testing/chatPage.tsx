/** The chat page on the real service in memory, with what its tests do again and again. */
import { act, screen, waitFor } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { type NavigateFunction, useLocation, useNavigate } from "react-router";
import { expect, vi } from "vitest";
import type { OrchestrateRequest } from "#common/chat/wire.ts";
import { renderPage, startTestService } from "#tests/testService.tsx";
import { RightRailProvider } from "../../../lib/inspector/RightRailProvider.tsx";
import Chat from "../Chat.tsx";

let navigate: NavigateFunction;
function Address() {
  navigate = useNavigate();
  return <output aria-label="Address">{useLocation().search}</output>;
}

/** A streamed reply of the service: each entry is the payload of a plain event, or a name with its payload. */
export function eventStream(...events: (object | [name: string, payload: object])[]): Response {
  const lines = events.map((event) =>
    Array.isArray(event)
      ? `event: ${event[0]}\ndata: ${JSON.stringify(event[1])}`
      : `data: ${JSON.stringify(event)}`,
  );
  return new Response(`${lines.join("\n\n")}\n\n`, { headers: { "content-type": "text/event-stream" } });
}

export async function startChat() {
  const service = await startTestService();
  service.addVendorKeys("openai");
  const user = userEvent.setup();
  const bodies: { path: string; body: unknown }[] = [];
  const scripted = new Map<string, (Response | Promise<Response>)[]>();

  const spy = vi.mocked(globalThis.fetch);
  const toService = spy.getMockImplementation() as typeof fetch;
  spy.mockImplementation(async (input, init) => {
    const path = String(input).replace(/^\/api/, "");
    if (typeof init?.body === "string" && path.startsWith("/"))
      bodies.push({ path, body: JSON.parse(init.body) });
    const reply = scripted.get(path)?.shift();
    const aborted = new Promise<never>((_, reject) =>
      init?.signal?.addEventListener("abort", () => reject(init.signal?.reason)),
    );
    return Promise.race([reply ?? toService(input, init), aborted]);
  });

  const box = () => screen.getByRole<HTMLTextAreaElement>("textbox", { name: "Message" });
  const params = () => new URLSearchParams(screen.getByLabelText("Address").textContent);
  const sent = <T,>(path: string) =>
    bodies.filter((request) => request.path === path).map(({ body }) => body as T);

  /** The open conversation's id. The router brings the address up to date when it has the time. */
  const thread = () =>
    waitFor(() => {
      const id = params().get("thread");
      if (!id) throw new Error("The address names no conversation.");
      return id;
    });

  async function type(text: string): Promise<void> {
    await user.click(box());
    await user.paste(text);
  }

  return {
    ...service,
    user,
    box,
    params,
    thread,
    type,
    sent,
    turns: () => sent<OrchestrateRequest>("/v1/orchestrate"),
    open: (search = "") =>
      renderPage(
        <RightRailProvider>
          <Chat />
          <Address />
        </RightRailProvider>,
        { at: `/app/chat${search}` },
      ),
    /** As the browser's Back (-1) and Forward (1) do. */
    go: (steps: number) => act(() => void navigate(steps)),
    /** As the menu and the palette do. */
    startNewChat: () =>
      act(() => {
        void navigate("/app/chat");
        window.dispatchEvent(new CustomEvent("dw:new-chat"));
      }),
    /** The next requests to a path get these replies in the service's place. */
    script: (path: string, ...replies: (Response | Promise<Response>)[]) => void scripted.set(path, replies),
    /** Sends a text, and waits until the page is ready for the next or asks something. */
    async ask(text: string): Promise<void> {
      await type(text);
      await user.keyboard("{Enter}");
      await waitFor(() => expect(screen.queryByLabelText("Stop generating")).toBeNull());
    },
    /** The texts of the open conversation as history holds it. */
    async stored(): Promise<string[]> {
      const { body } = await service.account.get(`/v1/sync/conversation/${await thread()}`);
      return body.blob
        ? JSON.parse(body.blob).messages.map(({ content }: { content: string }) => content)
        : [];
    },
  };
}
