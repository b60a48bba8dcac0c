/** Five stars: `StarRating` shows an average, `StarRatingInput` asks for a rating. */
import { Star, StarHalf } from "lucide-react";
import { useState } from "react";
import { cx } from "./helpers/cx.ts";
import { SvgIcon } from "./SvgIcon.tsx";
import "./styles/starRating.css";

const STARS = [1, 2, 3, 4, 5];
/** Fewer ratings than this say too little to be counted on screen. */
const MIN_COUNT_SHOWN = 3;

function StarIcon({ star, value }: { star: number; value: number }) {
  // Half a star stands for at least .5 but less than a whole: at 3.5 or 3.9 the fourth star is
  // half, at 3.4 it is empty.
  const isHalf = value < star && value >= star - 0.5;
  return (
    <span className={cx("star", value >= star && "star--full", isHalf && "star--half")}>
      <SvgIcon of={Star} small />
      {isHalf && <SvgIcon of={StarHalf} small />}
    </span>
  );
}

/** Shows nothing for what nobody has rated. */
export function StarRating({
  value,
  count = 0,
}: {
  value: number | null | undefined;
  /**
   * Left out, it counts as 0 and isn't shown. 2 stays hidden too, 3 appears as "(3)".
   */
  count?: number | undefined;
}) {
  // 0 counts as not rated, just like null and undefined.
  if (!value) return null;
  return (
    <span className="star-rating">
      <span
        className="star-rating"
        role="img"
        aria-label={`${value.toLocaleString(undefined, { maximumFractionDigits: 1 })} out of 5 stars`}
      >
        {STARS.map((star) => (
          <StarIcon key={star} star={star} value={value} />
        ))}
      </span>
      {count >= MIN_COUNT_SHOWN && <span className="note">({count})</span>}
    </span>
  );
}

export interface StarRatingInputProps {
  onRate(stars: number): void;
  /** By default the star that was clicked last. */
  value?: number;
  label?: string;
  disabled?: boolean;
}

export function StarRatingInput({ onRate, value, label = "Rating", disabled = false }: StarRatingInputProps) {
  const [clicked, setClicked] = useState(0);
  // The star under the pointer, undefined when there is none. It is cleared on leaving the whole
  // fieldset and not a single star, so that the preview holds while the pointer crosses the gaps.
  const [hovered, setHovered] = useState<number>();
  // A given `value` wins over the last click, even when it is 0, which presses no star.
  const chosen = value ?? clicked;
  return (
    <fieldset
      className="star-rating"
      aria-label={label}
      disabled={disabled}
      onMouseLeave={() => setHovered(undefined)}
    >
      {STARS.map((star) => (
        <button
          key={star}
          type="button"
          aria-label={star === 1 ? "1 star" : `${star} stars`}
          aria-pressed={star === chosen}
          onMouseEnter={() => setHovered(star)}
          onClick={() => {
            // Remembered even when `value` is given, but then it has no effect on what is drawn:
            // the parent has to answer `onRate` with a new `value`.
            setClicked(star);
            onRate(star);
          }}
        >
          <StarIcon star={star} value={hovered ?? chosen} />
        </button>
      ))}
    </fieldset>
  );
}
