/**
 * Private folders at the top of a Windows drive. By default, all accounts of the computer can write there, so another user could inject
 * code into a build. These folders are used only if nobody but this user can change them.
 */
import { existsSync, lstatSync } from "node:fs";
import { mkdir, readdir, rmdir } from "node:fs/promises";
import { dirname } from "node:path";
import { currentUserSid, runWindowsProgram } from "../../programs/windows-programs.ts";

/** Security identifiers of the system and the administrators group. Group names differ by language. */
const SYSTEM_SIDS = ["S-1-5-18", "S-1-5-32-544"];
/** Access rights that allow changing a folder or its contents. */
const WRITE_RIGHTS = 0x500d0156;

type Rule = { sid: string; allow: boolean; rights: number };
export type AccessList = { user?: string | null; owner?: string | null; rules?: Rule | Rule[] | null };

/** Returns why other accounts can change a folder, or null if they can't. */
export function whyNotPrivate({ user, owner, rules }: AccessList): string | null {
  if (!user) return "the current user could not be read";
  const trusted = [user, ...SYSTEM_SIDS];
  if (!owner || !trusted.includes(owner)) return `it is owned by ${owner || "an unknown account"}, not by this user`;
  const writer = [rules ?? []].flat().find(({ sid, allow, rights }) => allow && !trusted.includes(sid) && rights & WRITE_RIGHTS);
  return writer ? `${writer.sid} can change it` : null;
}

/** Command injection: the path is passed in an environment variable, not in the script. */
const READ_ACCESS = `$ErrorActionPreference = 'Stop'
$kind = [System.Security.Principal.SecurityIdentifier]
$acl = Get-Acl -LiteralPath $env:VELMO_ACL_PATH
$rules = @($acl.GetAccessRules($true, $true, $kind) | ForEach-Object {
  @{ sid = $_.IdentityReference.Value; allow = ($_.AccessControlType -eq 'Allow'); rights = [int]$_.FileSystemRights }
})
$user = [System.Security.Principal.WindowsIdentity]::GetCurrent().User.Value
@{ user = $user; owner = $acl.GetOwner($kind).Value; rules = $rules } | ConvertTo-Json -Compress -Depth 4`;

export type Privacy = {
  /** Removes the access of all other accounts. */
  restrict: (folder: string) => Promise<void>;
  read: (folder: string) => Promise<AccessList>;
};

export const windowsPrivateDir: Privacy = {
  async restrict(folder) {
    const user = await currentUserSid();
    if (!user) throw new Error("whoami did not give this user's SID");
    const grants = [user, ...SYSTEM_SIDS].map((sid) => `*${sid}:(OI)(CI)F`);
    await runWindowsProgram("icacls.exe", [folder, "/inheritance:r", "/grant:r", ...grants]);
  },
  async read(folder) {
    const args = ["-NoProfile", "-NonInteractive", "-ExecutionPolicy", "Bypass", "-Command", READ_ACCESS];
    const printed = await runWindowsProgram("WindowsPowerShell/v1.0/powershell.exe", args, { VELMO_ACL_PATH: folder });
    return JSON.parse(printed.trim());
  },
};

/** Creates a private folder, or checks that an existing one is still private. Returns why it can't be used, or null. */
export async function claimFolder(folder: string, { restrict, read }: Privacy): Promise<string | null> {
  if (!existsSync(folder)) {
    await mkdir(dirname(folder), { recursive: true });
    // Fails if another process has created the folder since the check.
    await mkdir(folder);
    try {
      await restrict(folder);
    } catch (error) {
      await rmdir(folder).catch(() => {});
      return `${folder} could not be made private to this user (${(error as Error).message})`;
    }
    if ((await readdir(folder)).length) return `${folder} was written into while it was being made private`;
  }
  if (!lstatSync(folder).isDirectory()) return `${folder} is not a plain folder`;
  const reason = await read(folder).then(whyNotPrivate, (error) => `its permissions could not be read (${error.message})`);
  return reason && `${folder} is not private to this user: ${reason}`;
}
