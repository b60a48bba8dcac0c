import type { FormEvent } from "react";

/** For forms whose page stays where it is. */
export const onSubmit = (submit: () => unknown) => (event: FormEvent) => {
  event.preventDefault();
  void submit();
};
