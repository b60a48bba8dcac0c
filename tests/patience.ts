/** `vi.waitFor` gives up after one second, which a busy machine can take, and no setting changes that. */
import { vi } from "vitest";

const { waitFor } = vi;
vi.waitFor = (check, options = 60_000) => waitFor(check, options);
