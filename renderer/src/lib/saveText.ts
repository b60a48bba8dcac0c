/** Saves a text that the window has made as one of the user's downloads. */
export function saveText(name: string, text: string, type: string): void {
  const address = URL.createObjectURL(new Blob([text], { type }));
  const link = document.createElement("a");
  link.href = address;
  link.download = name;
  link.click();
  // The download reads the address on its own time.
  window.setTimeout(() => URL.revokeObjectURL(address), 60_000);
}
