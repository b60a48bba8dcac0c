import { CodedError } from "../shared/errors.ts";

export class ShareError extends CodedError {
  override readonly name = "ShareError";
}
