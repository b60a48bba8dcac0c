/** The product's mark, a page with a folded corner, with or without its name. */
import { cx } from "#ui/index.ts";

/**
 * Draws the mark as inline SVG in a fixed 32 by 32 view box and, unless told otherwise, sets the
 * name beside it as text. The size, the missing wordmark and the caller's class reach the outer
 * span as class names only. The shapes carry no fill of their own, so their look rests on the
 * classes they bear.
 */
export function BrandLogo({
  size = "md",
  showWordmark = true,
  className,
}: {
  size?: "md" | "lg";
  showWordmark?: boolean;
  className?: string;
}) {
  // The SVG is hidden from assistive technology, so the name has to come from elsewhere. With the
  // wordmark, its text does that and the span needs nothing more. Without it, the span becomes an
  // image labelled with the name, or the logo would be silent.
  const named = showWordmark ? {} : { role: "img", "aria-label": "Corvane" };
  return (
    <span
      className={cx(
        "corvane-brand",
        `corvane-brand--${size}`,
        !showWordmark && "corvane-brand--mark-only",
        className,
      )}
      {...named}
    >
      <svg className="corvane-brand__mark" viewBox="0 0 32 32" aria-hidden="true">
        <rect className="corvane-brand__ground" width="32" height="32" rx="7.5" />
        <path className="corvane-brand__page" d="M7.5 5h12l5.5 5.5V27H7.5z" />
        <path className="corvane-brand__fold" d="M19.5 5 25 10.5h-5.5z" />
        <path
          className="corvane-brand__glyph"
          d="M21.11 19.94Q21.09 20.55 20.77 21.14Q20.45 21.74 19.86 22.23Q19.27 22.72 18.44 23.01Q17.6 23.3 16.55 23.3Q14.8 23.3 13.53 22.54Q12.27 21.79 11.58 20.45Q10.89 19.11 10.89 17.37Q10.89 16.06 11.3 14.95Q11.71 13.84 12.45 13.02Q13.2 12.21 14.2 11.75Q15.2 11.3 16.39 11.3Q17.2 11.3 17.72 11.46Q18.23 11.63 18.53 11.79Q18.82 11.95 18.98 11.95Q19.16 11.95 19.28 11.81Q19.4 11.66 19.52 11.52Q19.64 11.37 19.82 11.37Q19.96 11.37 20.04 11.46Q20.13 11.54 20.19 11.74L21.04 14.61Q21.1 14.79 21.01 14.92Q20.93 15.05 20.76 15.09Q20.58 15.12 20.44 15.05Q20.31 14.98 20.22 14.8Q19.78 13.8 19.25 13.21Q18.71 12.61 18.09 12.35Q17.47 12.09 16.75 12.09Q16.02 12.09 15.41 12.42Q14.8 12.75 14.36 13.37Q13.91 13.99 13.67 14.86Q13.42 15.72 13.42 16.81Q13.42 18.49 13.93 19.65Q14.44 20.8 15.32 21.4Q16.21 21.99 17.35 21.99Q18.45 21.99 19.26 21.45Q20.07 20.9 20.49 19.91Q20.57 19.74 20.67 19.68Q20.76 19.63 20.89 19.65Q21 19.67 21.05 19.74Q21.11 19.81 21.11 19.94Z"
        />
      </svg>
      {showWordmark && <span className="corvane-brand__wordmark">Corvane</span>}
    </span>
  );
}
