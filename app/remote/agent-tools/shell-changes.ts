/** Writes files over a shell: atomically, and only if the file hasn't changed since it was read. */
import { refuse } from "../../common/refuse.ts";
import { sha256 } from "../../common/sha256.ts";
import {
  type BytesRead,
  changedSince,
  conflict,
  isFolderError,
  MAX_BACKUP_BYTES,
  missing,
  readMode,
  readOwner,
  refuseFor,
  tooLargeToKeep,
  toWrite,
  type WriteOptions,
  type Written,
} from "./file-results.ts";
import { type Account, runScript } from "./shell-script.ts";

/**
 * Writes stdin to a temporary file, checks the precondition again, then renames the file. Symbolic links are followed.
 * If a rename would lose the owner or hard links, the file is overwritten in place, and restored if that fails. If the account can't write
 * to the file but may replace it, the new file gets the account as owner.
 */
const WRITE_SCRIPT = `f=$(realpath -m -- "$1") || exit 5
check() {
  case $3 in
    absent) [ ! -e "$f" ] || exit 4 ;;
    hash) [ -f "$f" ] || exit 4; now=$(sha256sum < "$f") || exit 5; [ "\${now%% *}" = "$2" ] || exit 4 ;;
  esac
}
check "$@"
[ ! -d "$f" ] || exit 6
d=$(dirname -- "$f"); mkdir -p -- "$d" || exit 5
tmp=$(mktemp "$d/.velmo-write.XXXXXX") || exit 5
trap 'rm -f -- "$tmp" "$tmp.old"' EXIT
trap 'exit 5' HUP INT TERM
cat > "$tmp" || exit 5
[ "$(wc -c < "$tmp" | tr -d ' ')" = "$4" ] || exit 7
if [ -e "$f" ]; then
  cp --attributes-only --preserve=mode,ownership -- "$f" "$tmp" 2>/dev/null || {
    chown --reference="$f" -- "$tmp" || chgrp --reference="$f" -- "$tmp"
    chmod --reference="$f" -- "$tmp"
  } 2>/dev/null
  if [ -w "$f" ] && [ "$(stat -c '1 %u:%g' -- "$tmp")" != "$(stat -c '%h %u:%g' -- "$f")" ]; then
    same() { [ "$(sha256sum < "$tmp.old")" = "$(sha256sum < "$f")" ]; }
    (umask 077; cat < "$f" > "$tmp.old") && same || exit 5
    check "$@"
    trap '' HUP INT TERM
    cat < "$tmp" > "$f" && exit 0
    same || cat < "$tmp.old" > "$f"
    same && exit 5
    trap - EXIT
    exit 8
  fi
else
  [ -z "$6" ] || chown "$6" -- "$tmp" 2>/dev/null
  chmod "\${5:-$(printf %o $(( 0666 & ~$(umask) )))}" -- "$tmp"
fi
check "$@"
mv -fT -- "$tmp" "$f" || exit 5
trap - EXIT`;

export async function writeFile(
  session: Account,
  file: string,
  content: string | Uint8Array,
  options: WriteOptions = {},
): Promise<Written> {
  const checked = toWrite(content, options);
  if (!checked.ok) return checked;
  const { bytes } = checked;
  const { expect, mode, owner } = options;
  const kind = expect === undefined ? "any" : expect === null ? "absent" : "hash";
  const args = [file, expect, kind, bytes.length, mode, owner];
  const timeoutMs = Math.min(900_000, 60_000 + Math.ceil(bytes.length / 50_000) * 1_000);
  const { code, error } = await runScript(session, WRITE_SCRIPT, args, { timeoutMs, input: bytes });
  if (code === 0) return { ok: true };
  if (code === 4) return changedSince(file);
  if (code === 6) return isFolderError(file);
  if (code === 7) {
    return refuse(
      `The write of ${file} was interrupted (the connection or the server stopped before all of it arrived), so the file was not changed.`,
    );
  }
  if (code === 8) {
    const why = `${file} could not be written whole, and what it held could not be put back. It stands beside it in a file called .velmo-write.….old: ${error}`;
    return { ...refuse(why), unknown: true };
  }
  if (code !== null) return refuseFor(`Could not write ${file}`, error);
  // No exit code: the file may have been written, or may still be.
  const now = await runScript(session, 'sha256sum < "$1"', [file], { timeoutMs: 30_000 }).catch(() => null);
  if (now?.code === 0 && now.text.startsWith(sha256(bytes))) return { ok: true };
  const why = `The server did not answer while ${file} was being written, so it may have changed or not: read it again before you go on.`;
  return { ...refuse(why), unknown: true };
}

/** Deletes a file. A missing file counts as deleted. Symbolic links are followed: the target is deleted, and the link stays. */
export async function removeFile(session: Account, file: string, { expect }: { expect?: string } = {}): Promise<Written> {
  const script = `f=$(realpath -m -- "$1") || exit 5
[ -e "$f" ] || exit 0
if [ -n "$2" ]; then now=$(sha256sum < "$f") || exit 5; [ "\${now%% *}" = "$2" ] || exit 4; fi
rm -f -- "$f"`;
  const { code, error } = await runScript(session, script, [file, expect], { timeoutMs: 20_000 });
  if (code === 0) return { ok: true };
  if (code === 4) return conflict(`${file} changed on the server since Velmo Code made it.`);
  return { ...refuseFor(`Could not remove ${file}`, error), ...(code === null && { unknown: true }) };
}

/** Reads a file for a backup. */
export async function readBytes(session: Account, file: string): Promise<BytesRead> {
  const script = `if [ -d "$1" ]; then exit 3; fi
[ -e "$1" ] || exit 2
about=$(stat -c '%s %a %u:%g' -- "$1" 2>/dev/null) || about=0
echo "$about"
[ "\${about%% *}" -le ${MAX_BACKUP_BYTES} ] || exit 6
head -c ${MAX_BACKUP_BYTES + 1} -- "$1"`;
  const options = { idleTimeoutMs: 120_000, maxBytes: MAX_BACKUP_BYTES + 200 };
  const { code, bytes: output, error, whole } = await runScript(session, script, [file], options);
  const end = output.indexOf("\n");
  const [size, mode, owner] = output.toString("latin1", 0, Math.max(0, end)).split(" ");
  const bytes = output.subarray(end + 1);
  if (code === 2) return missing(file);
  if (code === 3) return isFolderError(file);
  if (code === 6) return tooLargeToKeep(file, Number(size));
  if (bytes.length > MAX_BACKUP_BYTES) return tooLargeToKeep(file, bytes.length);
  if (code !== 0 || !whole) return refuseFor(`Could not read ${file}`, error);
  return { ok: true, bytes, hash: sha256(bytes), mode: readMode(mode), owner: readOwner(owner) };
}
