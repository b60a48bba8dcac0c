/** Single sign-on. */
import { PageToCome } from "../PageToCome.tsx";

export default function SsoAdmin() {
  return <PageToCome title="Single sign-on" />;
}
