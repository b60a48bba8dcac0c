/**
 * An id from a link, a reply or the user as one segment of a request path. It can neither add segments nor climb
 * out of its place.
 */
export function pathSegment(id: string): string {
  if (id === "" || id === "." || id === "..") throw new Error("This address is not valid.");
  return encodeURIComponent(id);
}
