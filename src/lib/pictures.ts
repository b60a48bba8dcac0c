/** Pictures that the user has chosen, drawn anew in the browser. */
import { PICTURE_HEAD, readPictureType } from "#common/pictureType.ts";

const LONGEST_SIDE = 8_000;
/** More than any model looks at: vendors make larger pictures smaller themselves. */
const MOST_PIXELS = 6_000_000;
/** The strictest vendor takes 5 MB, and counts them in base64. */
const LARGE_BYTES = 3.5 * 1024 * 1024;
/** What begins a camera's notes, in JPEG and in PNG, or names a place in those of other programs. */
const NOTES = ["Exif\0", "eXIf", "GPSLatitude"];

/** When and where a photograph was taken concerns no vendor. Drawing it anew leaves that out. */
async function holdsNotes(file: Blob): Promise<boolean> {
  const text = new TextDecoder("latin1").decode(await file.arrayBuffer());
  return NOTES.some((sign) => text.includes(sign));
}

function draw(image: ImageBitmap, scale: number): HTMLCanvasElement {
  const canvas = document.createElement("canvas");
  canvas.width = Math.ceil(image.width * scale);
  canvas.height = Math.ceil(image.height * scale);
  canvas.getContext("2d")?.drawImage(image, 0, 0, canvas.width, canvas.height);
  image.close();
  return canvas;
}

/** Fails where the browser cannot read the file as a picture. */
export async function drawPicture(file: Blob, longestSide: number): Promise<HTMLCanvasElement> {
  const image = await createImageBitmap(file);
  return draw(image, Math.min(1, longestSide / Math.max(image.width, image.height)));
}

const toBlob = (canvas: HTMLCanvasElement, type: string) =>
  new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, 0.9));

/** Browsers that guard against being recognised hand out noise, or white, for what was drawn. */
function drawsTruly(): boolean {
  const canvas = document.createElement("canvas");
  [canvas.width, canvas.height] = [4, 4];
  const context = canvas.getContext("2d");
  context?.fillRect(0, 0, 4, 4);
  const black = context?.getImageData(0, 0, 4, 4).data;
  // Some change each colour by a little.
  return black?.every((value, at) => (at % 4 === 3 ? value > 250 : value < 5)) === true;
}

/**
 * The picture as every vendor takes it. Some refuse GIF and WebP, and all see the first moment of an animation only; a
 * phone's photograph is too large for others. What the browser cannot draw stays as it is.
 */
export async function fitPicture(file: File): Promise<File> {
  if (!file.type.startsWith("image/") || file.type === "image/svg+xml") return file;
  try {
    const image = await createImageBitmap(file);
    const { width, height } = image;
    const head = new Uint8Array(await file.slice(0, PICTURE_HEAD).arrayBuffer());
    const type = readPictureType(head) ?? file.type;
    const isTaken = /\/(?:png|jpeg)$/.test(type) && file.size <= LARGE_BYTES && !(await holdsNotes(file));
    if (isTaken && Math.max(width, height) <= LONGEST_SIDE)
      return type === file.type ? file : new File([file], file.name, { type });
    if (!drawsTruly()) return file;
    const scale = Math.min(
      1,
      LONGEST_SIDE / Math.max(width, height),
      Math.sqrt(MOST_PIXELS / (width * height)),
    );
    const canvas = draw(image, scale);
    const png = type !== "image/jpeg" && (await toBlob(canvas, "image/png"));
    // A photograph is much larger as PNG.
    const drawn = png && png.size <= LARGE_BYTES ? png : await toBlob(canvas, "image/jpeg");
    return drawn ? new File([drawn], file.name, { type: drawn.type }) : file;
  } catch {
    return file;
  }
}
