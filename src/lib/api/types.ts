/** Shapes that the cloud API and the web app exchange in more than one place. */
import type { PrivacyMode } from "./privacyMode.ts";

/** The signed-in user as the service sent it. Fields that no page reads stay in it untouched. */
export interface SessionUser {
  id?: string;
  email?: string;
  name?: string | null;
  display_name?: string | null;
  handle?: string | null;
  role?: string;
  account_type?: string;
  isAdmin?: boolean;
  is_operator?: boolean;
  encryption_mode?: "shared" | "private";
  /** Base64. There while Private mode has a passphrase of its own: its content key is made with this salt. */
  encryption_salt?: string | null;
  /** Base64. Without such a passphrase the content key is made with this one, which changes with the password. */
  key_salt?: string;
  has_password?: boolean;
  created_at?: string;
  createdAt?: string;
}

export interface ApiRequestOptions {
  /** Whether a 401 renews the session and sends the request once more. On unless said otherwise. */
  retry401?: boolean | undefined;
  /** Whether a GET that got no answer is sent again. On unless said otherwise. */
  repeats?: boolean | undefined;
  /** Time until the reply's headers have arrived, without that for sending a large body. */
  timeoutMs?: number | undefined;
  signal?: AbortSignal | undefined;
  /** Nobody waits for the answer. Send it `whenPageRests`. */
  isForLater?: boolean | undefined;
  /** The mode to announce, for a request of a conversation that may no longer be the one on screen. */
  privacyMode?: PrivacyMode | undefined;
}

/** A finished streamed answer: the joined text and every field of the last event. */
export interface StreamResult {
  content: string;
  _streamed?: true;
  _streamError?: unknown;
  /** Text for the user when the answer broke off after it had begun. */
  interrupted?: string;
  [field: string]: unknown;
}
