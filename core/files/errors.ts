/** Why a share, or a file in it, can't be had. */
import { CodedError } from "#node/errors.ts";

export class ShareError extends CodedError {
  override readonly name = "ShareError";
}
