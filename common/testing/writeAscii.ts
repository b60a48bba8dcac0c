/** For tests: JSON as some programs write it, with an escape for each letter that is not of ASCII. */
export const writeAscii = (value: unknown): string =>
  JSON.stringify(value).replace(
    /[^ -~]/g,
    (sign) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
