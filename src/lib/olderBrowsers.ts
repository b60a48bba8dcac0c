/**
 * What a browser lacks that gets no new version, such as the last Chrome for Windows 7 and 8: without it, no chat opens
 * there. It must be in place before a page is drawn.
 */
const ofLists = {
  toReversed(this: unknown[]) {
    return this.slice().reverse();
  },
  toSorted(this: unknown[], ...by: Parameters<unknown[]["sort"]>) {
    return this.slice().sort(...by);
  },
  toSpliced(this: unknown[], ...change: Parameters<unknown[]["splice"]>) {
    const copy = this.slice();
    copy.splice(...change);
    return copy;
  },
  with(this: unknown[], at: number, value: unknown) {
    const copy = this.slice();
    copy.splice(at, 1, value);
    return copy;
  },
};
const ofTexts = {
  toWellFormed(this: string) {
    return this.replace(/\p{Surrogate}/gu, "\ufffd");
  },
};

function supply(prototype: object, methods: object): void {
  for (const [name, value] of Object.entries(methods))
    if (!(name in prototype))
      Object.defineProperty(prototype, name, { value, configurable: true, writable: true });
}

supply(Array.prototype, ofLists);
supply(String.prototype, ofTexts);
