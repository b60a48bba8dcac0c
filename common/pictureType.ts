/**
 * What kind of picture a file holds, by its first bytes. Its name often says another one: pages save WebP as "photo.jpg",
 * and vendors refuse a picture that is not what it is called.
 */
const SIGNS = [
  [/^\x89PNG/, "image/png"],
  [/^\xff\xd8\xff/, "image/jpeg"],
  [/^GIF8/, "image/gif"],
  [/^RIFF.{4}WEBP/s, "image/webp"],
  [/^.{4}ftypavi[fs]/s, "image/avif"],
  [/^.{4}ftyp(?:hei|hev|mif1|msf1)/s, "image/heic"],
] as const;

/** As many bytes tell it. */
export const PICTURE_HEAD = 12;

/** Undefined for anything else. */
export function readPictureType(head: Uint8Array): string | undefined {
  const text = String.fromCharCode(...head.subarray(0, PICTURE_HEAD));
  return SIGNS.find(([sign]) => sign.test(text))?.[1];
}
