/**
 * A page of the agent browser opens no window: only the address that it wanted becomes a tab, without what a form would
 * have posted there. Such a form loads in its own page.
 */
export function keepPostedForms(): void {
  const read = (element: Element | null, name: string) => element?.getAttribute(name)?.toLowerCase();
  addEventListener(
    "submit",
    ({ target, submitter }) => {
      const form = target as HTMLFormElement;
      const method = read(submitter, "formmethod") ?? read(form, "method");
      const place = read(submitter, "formtarget") ?? read(form, "target");
      if (method !== "post" || place !== "_blank") return;
      submitter?.removeAttribute("formtarget");
      form.setAttribute("target", "_top");
    },
    true,
  );
}
