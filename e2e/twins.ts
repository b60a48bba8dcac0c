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
  value?: { value?: unknown };
  properties?: { name: string; value: { value?: unknown } }[];
}

/** One line for each name that several controls share. Links to one place may. */
export async function findTwins(page: Page): Promise<string[]> {
  const session = await page.context().newCDPSession(page);
  const { nodes } = (await session.send("Accessibility.getFullAXTree")) as { nodes: AccessibleNode[] };
  await session.detach();
  const byId = new Map(nodes.map((node) => [node.nodeId, node]));
  const findAround = ({ parentId }: AccessibleNode, roles: RegExp): AccessibleNode | undefined => {
    const parent = byId.get(parentId ?? "");
    return parent && (roles.test(parent.role?.value ?? "") ? parent : findAround(parent, roles));
  };
  const places = new Map<string, unknown[]>();
  for (const node of nodes) {
    const { ignored, role, name, description, value, properties = [] } = node;
    if (ignored || !CONTROLS.test(role?.value ?? "")) continue;
    const opens = properties.some((property) => property.name === "expanded") ? "opens " : "";
    // The browser's own parts of a field for a date.
    if (findAround(node, /^(?:Date|DateTime|InputTime)$/)) continue;
    // Places have their own lists, which a screen reader names.
    const list = findAround(node, /^navigation$/)?.name?.value;
    const called = `${opens}${role?.value} "${name?.value ?? ""}" ${description?.value ?? ""}${value?.value ?? ""}${list ? ` in ${list}` : ""}`;
    const url = properties.find((property) => property.name === "url")?.value.value;
    places.set(called, [...(places.get(called) ?? []), url]);
  }
  return [...places]
    .filter(([, urls]) => urls.length > 1 && (urls[0] === undefined || new Set(urls).size > 1))
    .map(([called, urls]) => `${urls.length} × ${called}`);
}
