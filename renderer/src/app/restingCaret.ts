/** The caret stops blinking when nobody types, as in the desktop's own fields: each blink draws the window again. */
const REST_AFTER_MS = 10_000;

export function restCaretWhenIdle(): void {
  const { style } = document.documentElement;
  let timer: number | undefined;
  function blink(): void {
    style.removeProperty("caret-animation");
    window.clearTimeout(timer);
    timer = window.setTimeout(() => style.setProperty("caret-animation", "manual"), REST_AFTER_MS);
  }
  for (const type of ["keydown", "pointerdown", "focusin"]) window.addEventListener(type, blink, true);
  blink();
}
