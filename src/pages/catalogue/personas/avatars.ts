/** The avatar designs of personas, and the SVG text of each. */

export interface AvatarDesign {
  readonly id: string;
  readonly label: string;
  /**
   * Names a case in `drawGlyph`.
   */
  readonly shape: string;
  /**
   * The fill of the disc behind the glyph.
   */
  readonly background: string;
  /**
   * The fill of the glyph, not its form.
   */
  readonly glyph: string;
}

/**
 * The columns are id, label, shape, background and glyph colour. The order is that of the picker.
 */
const ROWS = [
  ["spark", "Spark", "star", "#6366f1", "#818cf8"],
  ["lightning", "Lightning", "bolt", "#f59e0b", "#fcd34d"],
  ["prism", "Prism", "diamond", "#06b6d4", "#67e8f9"],
  ["leaf", "Leaf", "teardrop", "#22c55e", "#86efac"],
  ["moon", "Moon", "crescent", "#a78bfa", "#ddd6fe"],
  ["orb", "Orb", "circle", "#e879f9", "#f5d0fe"],
  ["flame", "Flame", "flame", "#f97316", "#fed7aa"],
  ["glacier", "Glacier", "hex", "#38bdf8", "#e0f2fe"],
  ["ember", "Ember", "star4", "#f43f5e", "#fecdd3"],
  ["forest", "Forest", "shield", "#16a34a", "#dcfce7"],
  ["aurora", "Aurora", "wave", "#8b5cf6", "#c4b5fd"],
  ["nebula", "Nebula", "blob", "#ec4899", "#fbcfe8"],
  ["circuit", "Circuit", "grid", "#10b981", "#a7f3d0"],
  ["nova", "Nova", "burst", "#f59e0b", "#fef3c7"],
  ["vortex", "Vortex", "spiral", "#6366f1", "#e0e7ff"],
  ["summit", "Summit", "triangle", "#0ea5e9", "#e0f2fe"],
  ["dusk", "Dusk", "arc", "#f97316", "#fef9c3"],
  ["reef", "Reef", "coral", "#14b8a6", "#ccfbf1"],
  ["quartz", "Quartz", "crystal", "#a855f7", "#f3e8ff"],
  ["echo", "Echo", "rings", "#64748b", "#f1f5f9"],
  ["solar", "Solar", "sunburst", "#eab308", "#fefce8"],
  ["cascade", "Cascade", "drops", "#06b6d4", "#cffafe"],
  ["flint", "Flint", "shard", "#78716c", "#f5f5f4"],
  ["zenith", "Zenith", "peak", "#3b82f6", "#dbeafe"],
  ["grove", "Grove", "tree", "#4ade80", "#dcfce7"],
  ["pulse", "Pulse", "wave2", "#f43f5e", "#fff1f2"],
  ["delta", "Delta", "tri2", "#0891b2", "#cffafe"],
  ["cipher", "Cipher", "lock", "#7c3aed", "#ede9fe"],
  ["rift", "Rift", "split", "#e11d48", "#ffe4e6"],
  ["axiom", "Axiom", "square", "#0f172a", "#94a3b8"],
] as const;

export const PERSONA_AVATARS: readonly AvatarDesign[] = ROWS.map(([id, label, shape, background, glyph]) => ({
  id,
  label,
  shape,
  background,
  glyph,
}));
/**
 * A map finds none but the listed ids, while a plain object would also answer to inherited names
 * such as `constructor`.
 */
export const AVATAR_DESIGNS_BY_ID = new Map(PERSONA_AVATARS.map((design) => [design.id, design]));
/**
 * Has to be an id in `ROWS`, because `renderAvatarSvg` relies on finding it.
 */
export const DEFAULT_AVATAR = "spark";

/**
 * Measured from the centre in units of the radius. As y grows downwards in SVG, `[0, -1]` is the
 * top.
 */
type Point = readonly [x: number, y: number];

/** The opening of the glyph's element, around the centre `c` with the radius `r`. */
function drawGlyph(shape: string, c: number, r: number): string {
  // At a size of 100 the centre is 50 and the radius 36, so `[0, -1]` becomes `50,14`.
  const at = ([x, y]: Point) => `${c + x * r},${c + y * r}`;
  // Left open like the other shapes, since `renderAvatarSvg` adds the fill and closes the element.
  const polygon = (...points: Point[]) => `<polygon points="${points.map(at).join(" ")}"`;
  // Places `count` corners by angle and distance from the centre. Angles are in radians from the
  // right and run clockwise on the screen.
  function radial(count: number, angleOf: (k: number) => number, radiusOf: (k: number) => number): string {
    const points = Array.from({ length: count }, (_, k) => {
      const [angle, radius] = [angleOf(k), radiusOf(k)];
      return `${c + radius * Math.cos(angle)},${c + radius * Math.sin(angle)}`;
    });
    return `<polygon points="${points.join(" ")}"`;
  }
  // Alternates outer and inner corners, starting at the top by way of the quarter turn taken off.
  // `star(5, 0.45)` has 10 corners 36° apart: the even ones at `r`, the odd ones at 0.45 `r`.
  const star = (points: number, inner: number) =>
    radial(
      2 * points,
      (k) => (k * Math.PI) / points - Math.PI / 2,
      (k) => (k % 2 === 0 ? r : inner * r),
    );

  switch (shape) {
    case "star":
      return star(5, 0.45);
    case "star4":
      return star(4, 0.35);
    case "bolt":
      // Passes through the centre twice, which makes two triangles that meet there.
      return polygon([-0.3, -1], [0.5, -0.1], [0, 0], [0.3, 1], [-0.5, 0.1], [0, 0]);
    case "diamond":
      return polygon([0, -1], [0.7, 0], [0, 1], [-0.7, 0]);
    case "teardrop":
      return `<ellipse cx="${c}" cy="${c - 0.1 * r}" rx="${0.6 * r}" ry="${r}"`;
    case "crescent":
      // Both arcs join the same two points and bulge to the right: down along a half circle of
      // radius `r`, back along a flatter arc of 1.2 `r`. The crescent is the strip between them.
      return `<path d="M${at([-0.1, -1])} A${r},${r} 0 1 1 ${at([-0.1, 1])} A${1.2 * r},${1.2 * r} 0 0 0 ${at([-0.1, -1])} Z"`;
    case "hex":
      // Starts at -30° and steps by 60°, so one corner points straight up and one straight down.
      return radial(
        6,
        (k) => (k * Math.PI) / 3 - Math.PI / 6,
        () => r,
      );
    case "circle":
      return `<circle cx="${c}" cy="${c}" r="${r}"`;
    case "flame":
      return `<path d="M${at([0, 1])} C${at([-0.8, 0.3])} ${at([-0.4, -0.2])} ${at([0, -1])} C${at([0.4, -0.2])} ${at([0.8, 0.3])} ${at([0, 1])} Z"`;
    case "shield":
      return `<path d="M${at([0, -1])} L${at([1, -0.3])} L${at([0.6, 1])} L${at([0, 1.1])} L${at([-0.6, 1])} L${at([-1, -0.3])} Z"`;
    case "triangle":
    case "tri2":
    case "peak":
      // The lower corners lie about 1.22 `r` from the centre. With `r` at 0.36 of the size that is
      // just under 0.44, the disc's radius, so they stay within the disc.
      return polygon([0, -1], [1, 0.7], [-1, 0.7]);
    case "square":
      // The side is 1.6 `r`, and its corners are rounded by 0.15 `r`.
      return `<rect x="${c - 0.8 * r}" y="${c - 0.8 * r}" width="${1.6 * r}" height="${1.6 * r}" rx="${0.15 * r}"`;
    default:
      // A shape without a case, such as `wave` or `rings`, becomes a circle smaller than that of
      // `circle`.
      return `<circle cx="${c}" cy="${c}" r="${0.8 * r}"`;
  }
}

/** The id only chooses a design and never reaches the markup. An unknown one gives the default design. */
export function renderAvatarSvg(designId: string | null, size = 48): string {
  // The cast holds as long as `DEFAULT_AVATAR` is in the table, since the second lookup then finds
  // a design.
  const { shape, background, glyph } = (AVATAR_DESIGNS_BY_ID.get(designId ?? "") ??
    AVATAR_DESIGNS_BY_ID.get(DEFAULT_AVATAR)) as AvatarDesign;
  // A size of 40 gives the centre 20, a disc of radius 17.6 and a glyph of about 14.4. All lengths
  // scale with `size`.
  const c = size / 2;
  return [
    `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}" viewBox="0 0 ${size} ${size}" role="img" aria-hidden="true">`,
    `<circle cx="${c}" cy="${c}" r="${0.44 * size}" fill="${background}"/>`,
    `${drawGlyph(shape, c, 0.36 * size)} fill="${glyph}"/>`,
    "</svg>",
  ].join("");
}
