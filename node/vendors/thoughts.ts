/** Some open models write their thoughts into the answer, in front of it and between tags. Nobody has asked for them. */

const [OPENING, CLOSING] = ["<think>", "</think>"];

/** Takes an answer piece by piece. */
export function createThoughtFilter() {
  let state: "opening" | "thinking" | "thought" | "answering" = "opening";
  /** What has come before the answer. It is put together once: a long text would otherwise be copied with each piece. */
  const held: string[] = [];
  /** What may become the opening tag. */
  let begun = "";
  /** Where the closing tag may have begun. */
  let tail = "";

  function think(piece: string): string {
    const text = tail + piece;
    const end = text.indexOf(CLOSING);
    tail = text.slice(1 - CLOSING.length);
    if (end < 0) return "";
    state = "thought";
    return beginAnswer(text.slice(end + CLOSING.length));
  }

  /** Empty lines part the thoughts from the answer. */
  function beginAnswer(piece: string): string {
    const answer = piece.trimStart();
    if (answer !== "") state = "answering";
    return answer;
  }

  function open(piece: string): string {
    begun = (begun + piece).trimStart();
    if (begun.length < OPENING.length && OPENING.startsWith(begun)) return "";
    state = begun.startsWith(OPENING) ? "thinking" : "answering";
    return state === "thinking" ? think(begun) : held.join("");
  }

  return {
    /** Answers what the piece adds to the answer itself. */
    push(piece: string): string {
      if (state === "answering") return piece;
      if (state === "thought") return beginAnswer(piece);
      held.push(piece);
      return state === "thinking" ? think(piece) : open(piece);
    },

    /** What was held back at the end. Where the model is done and has closed no tag, these were no thoughts. */
    end: (isComplete: boolean): string =>
      state === "opening" || (state === "thinking" && isComplete) ? held.splice(0).join("") : "",
  };
}
