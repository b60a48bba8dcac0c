/** Takes answers in the order of their questions: one that a later answer has overtaken is dropped. */
export function createInOrder() {
  let asked = 0;
  let taken = 0;
  return {
    /** Call it with the question. The returned test tells, once, whether its answer still counts. */
    begin() {
      const turn = ++asked;
      return (): boolean => {
        if (turn < taken) return false;
        taken = turn;
        return true;
      };
    },
    /** No answer to an earlier question counts any more. */
    dropEarlier(): void {
      taken = ++asked;
    },
  };
}
