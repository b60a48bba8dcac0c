/** What the tests of the chat page share: a page for each of them, and the steps that many take. */
import { screen } from "@testing-library/react";
import { beforeEach, onTestFinished } from "vitest";
import { startChat } from "./chatPage.tsx";

/** The present test's. */
export let chat: Awaited<ReturnType<typeof startChat>>;

export const openBeforeEach = () =>
  beforeEach(async () => {
    chat = await startChat();
  });

export const press = async (name: string | RegExp, role = "button") =>
  chat.user.click(await screen.findByRole(role, { name }));
export const refusal = (status: number, body: object) => Response.json(body, { status });
export const contextOfLastTurn = () =>
  chat
    .turns()
    .at(-1)
    ?.context.map(({ content }) => content);

export async function choosePrivacy(mode: string): Promise<void> {
  await press(/^Privacy mode/);
  await press(new RegExp(`^${mode}`), "menuitemradio");
}

/** As browsers have them for all tabs. */
export function installLocks(): void {
  const held = new Set<string>();
  const locks = {
    query: async () => ({ held: Array.from(held, (name) => ({ name })) }),
    async request(name: string, ...given: unknown[]) {
      held.add(name);
      await (given.at(-1) as () => unknown)();
      held.delete(name);
    },
  };
  Object.defineProperty(navigator, "locks", { configurable: true, value: locks });
  onTestFinished(() => void Reflect.deleteProperty(navigator, "locks"));
}

export function showAllControls(): void {
  localStorage.setItem("dw_user_mode", "advanced");
  localStorage.setItem("corvane.composer_view", "full");
}
