/** Addresses that lead to this computer, such as those of a service without a public one. */

/** Hosted assistants call from their own servers, which cannot reach such an address. */
export const isOnThisComputer = (address: string): boolean =>
  /^https?:\/\/(?:127\.|localhost|\[::1\])/.test(address);

/** For a link that is made for others. Empty where they can open it. */
export const warnOfLocalLink = (link: string): string =>
  isOnThisComputer(link)
    ? "It opens on this computer only: others can't reach this service at that address."
    : "";
