/**
 * Controls that nobody can tell apart by ear: a screen reader lists them by name and description alone, without the row
 * that they stand in.
 */
import type { Page } from "@playwright/test";

const CONTROLS = /^(?:button|link|checkbox|switch|textbox|combobox|spinbutton|searchbox)$/;

interface AccessibleNode {
  nodeId: string;
  parentId?: string;
  ignored: boolean;
  role?: { value?: string };
  name?: { value?: string };
  description?: { value?: string };
  properties?: { name: string; value: { value?: unknown } }[];
}

/** One line for each name that several controls share. Links to one place may. */
export async function findTwins(page: Page): Promise<string[]> {
  const session = await page.context().newCDPSession(page);
  const { nodes } = (await session.send("Accessibility.getFullAXTree")) as { nodes: AccessibleNode[] };
  await session.detach();
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  /** Places have their own lists, which a screen reader names. */
  const navigationOf = ({ role, name, parentId }: AccessibleNode): string => {
    if (role?.value === "navigation") return ` in ${name?.value}`;
    const parent = byId.get(parentId ?? "");
    return parent ? navigationOf(parent) : "";
  };
  const places = new Map<string, unknown[]>();
  for (const node of nodes) {
    const { ignored, role, name, description, properties = [] } = node;
    if (ignored || !CONTROLS.test(role?.value ?? "")) continue;
    const opens = properties.some((property) => property.name === "expanded") ? "opens " : "";
    const called = `${opens}${role?.value} "${name?.value ?? ""}" ${description?.value ?? ""}${navigationOf(node)}`;
    const url = properties.find((property) => property.name === "url")?.value.value;
    places.set(called, [...(places.get(called) ?? []), url]);
  }
  return [...places]
    .filter(([, urls]) => urls.length > 1 && (urls[0] === undefined || new Set(urls).size > 1))
    .map(([called, urls]) => `${urls.length} × ${called}`);
}
