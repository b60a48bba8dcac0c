/** A key cap. Inside a control that has a name of its own, give it as `drawn`, so that it isn't read out. */

export function KeyCap(props: { children: string } | { drawn: string }) {
  if ("drawn" in props) return <kbd className="key" data-drawn={props.drawn} />;
  return <kbd className="key">{props.children}</kbd>;
}
