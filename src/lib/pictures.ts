/** Pictures that the user has chosen, drawn anew in the browser. */

/** Fails where the browser cannot read the file as a picture. */
export async function drawPicture(file: Blob, longestSide = Number.POSITIVE_INFINITY) {
  const image = await createImageBitmap(file);
  const scale = Math.min(1, longestSide / Math.max(image.width, image.height));
  const canvas = document.createElement("canvas");
  canvas.width = Math.ceil(image.width * scale);
  canvas.height = Math.ceil(image.height * scale);
  canvas.getContext("2d")?.drawImage(image, 0, 0, canvas.width, canvas.height);
  image.close();
  return canvas;
}

const toBlob = (canvas: HTMLCanvasElement, type: string) =>
  new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, 0.9));

/** A photograph is much larger as PNG. */
const LARGE_BYTES = 2 * 1024 * 1024;

/**
 * The picture in a format that every vendor's models read: some refuse GIF and WebP, and all see the first moment of an
 * animation only. What the browser cannot draw stays as it is.
 */
export async function toCommonFormat(file: File): Promise<File> {
  if (!file.type.startsWith("image/") || /\/(?:png|jpeg|svg\+xml)$/.test(file.type)) return file;
  try {
    const canvas = await drawPicture(file);
    const png = await toBlob(canvas, "image/png");
    const drawn = png && png.size > LARGE_BYTES ? await toBlob(canvas, "image/jpeg") : png;
    return drawn ? new File([drawn], file.name, { type: drawn.type }) : file;
  } catch {
    return file;
  }
}
