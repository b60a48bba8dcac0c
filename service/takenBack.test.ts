/** What somebody has written where others read it, they can take back: a slip can be a secret. */
import { afterAll, beforeAll, expect, test } from "vitest";
import { startTestCloud, type TestCloud } from "./testing/testCloud.ts";

let cloud: TestCloud;
beforeAll(() => {
  cloud = startTestCloud();
});
afterAll(() => cloud.close());

/** No words to others, or gone with the space or project alone. */
const STAYS = [
  "/v1/contexts/:x/hard-delete",
  "/v1/rooms/spaces/:x/rooms",
  "/v1/teams/:x/projects",
  "/v1/work-management/projects/:x/workflows",
];

test("each list below something shared, to which people add, has a way to delete one's own from it", () => {
  const known = new Set(
    cloud.endpoints.map(({ method, path }) => `${method} ${path.replace(/:\w+/g, ":x")}`),
  );
  const areaOf = (path: string) => path.split("/", 3).join("/");
  const lasting = [...known].flatMap((endpoint) => {
    const [method, path = ""] = endpoint.split(" ");
    if (method !== "POST" || !/:x\/[a-z-]+$/.test(path) || !known.has(`GET ${path}`)) return [];
    const end = `/${path.split("/").at(-1)}/:x`;
    const isDeletable = [...known].some((other) => {
      const [deletes, from = ""] = other.split(" ");
      return deletes === "DELETE" && from.endsWith(end) && areaOf(from) === areaOf(path);
    });
    return isDeletable ? [] : path;
  });
  expect(lasting.sort()).toEqual(STAYS);
});
