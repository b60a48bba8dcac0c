/** Hebrew, Arabic, and the supplements of Arabic. */
const RIGHT_TO_LEFT = /[\u0590-\u06FF\u0750-\u077F\u08A0-\u08FF]/;

/** Right to left when the text holds any such letter. */
export const textDirection = (text: string): "rtl" | "ltr" => (RIGHT_TO_LEFT.test(text) ? "rtl" : "ltr");

/** What `dir="auto"` gives, for an element whose children carry a `dir` of their own: the browser skips those. */
export const firstLetterDirection = (text: string): "rtl" | "ltr" =>
  textDirection(/\p{L}/u.exec(text)?.[0] ?? "");
