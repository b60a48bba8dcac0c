/** Places that hold credentials or belong to the system: never indexed, never shared. */

const SYSTEM_DIRS = ["c:/windows", "/etc", "/proc", "/sys", "/dev", "/boot", "/root"];
const SENSITIVE_DIR_NAMES = [".ssh", ".aws", ".gnupg", ".kube", ".azure", ".docker"];
const CREDENTIAL_FILE =
  /^(id_.*|\.env(\..*)?|\.npmrc|[._]netrc|\.git-credentials|credentials(\.json)?|.*\.(pem|key|p12|pfx))$/is;

/** One folder's name, whatever its case. */
export const isCredentialFolder = (name: string): boolean => SENSITIVE_DIR_NAMES.includes(name.toLowerCase());

/** One file's name, whatever its case. */
export const isCredentialFile = (name: string): boolean => CREDENTIAL_FILE.test(name);

export function isSensitivePath(absolutePath: string): boolean {
  const path = absolutePath.replaceAll("\\", "/").toLowerCase();
  if (SYSTEM_DIRS.some((folder) => path === folder || path.startsWith(`${folder}/`))) return true;
  const parts = path.split("/").filter(Boolean);
  return parts.some(isCredentialFolder) || isCredentialFile(parts.at(-1) ?? "");
}
