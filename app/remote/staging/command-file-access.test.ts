/*
 * Checks two readings of a shell command's text: which files it touches, and in which folders Git
 * may run. For the first, a real folder tree with symbolic links is built once and shared by the
 * cases. `placesUsed` turns the text into paths and patterns, `resolvePlaces` resolves them with a
 * local shell, and `affectedSite` decides whether the live site is touched. The commands in the
 * tables are never run themselves, so `rm -rf *` is harmless here. Git folders and the speed check
 * use the text alone.
 */
import { execFile } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterAll, expect, test } from "vitest";
import type { Account } from "../agent-tools/shell-script.ts";
import { affectedSite } from "./affected-site.ts";
import { gitFolders, placesUsed, resolvePlaces } from "./command-file-access.ts";

/** An account in which `www` is a link to the site, and the staging copy links to the live uploads. */
const home = realpathSync(mkdtempSync(join(tmpdir(), "velmo-reach-")));
afterAll(() => rmSync(home, { recursive: true }));
/**
 * Both paths build on the resolved `home`. If the temporary folder were itself reached through a
 * link, `realpath` would return other paths than these, and the comparison with `liveDir` below
 * would fail.
 */
const [liveDir, dir] = [join(home, "public_html"), join(home, ".velmo/staging/shop/site")];
// The copy gets `wp-content/themes` but no `uploads` folder, because creating the link of that
// name further down fails if something already exists there.
for (const folder of [join(liveDir, "wp-content/uploads"), join(dir, "wp-content/themes"), join(dir, "css")])
  mkdirSync(folder, { recursive: true });
// Patterns are expanded against the real tree, so they need files to match. `p*l/a.php` in `home`
// becomes `public_html/a.php`; without a match, the shell would keep the pattern as literal text,
// which names no live file.
for (const file of [join(dir, "a.php"), join(dir, "css/a.css"), join(liveDir, "a.php")]) writeFileSync(file, "");
// The relative target is resolved from the folder of the link, so `~/www/a.php` and
// `public_html/a.php` are the same file.
symlinkSync("public_html", join(home, "www"));
// This link leads out of the copy: a path that looks staged can be a live file.
symlinkSync(join(liveDir, "wp-content/uploads"), join(dir, "wp-content/uploads"));
const copy = { liveDir, realDir: liveDir, paths: { root: dirname(dir), dir, backups: "" } };
/**
 * Stands in for a server by running the script in the local `sh`, so `realpath` must accept `-mz`
 * here. A failing command resolves with its exit code instead of rejecting, which lets
 * `resolvePlaces` answer null.
 */
const session = {
  exec: (command: string) =>
    new Promise((resolve) =>
      execFile("sh", ["-c", command], { encoding: "buffer" }, (error, stdoutBuffer, stderr) =>
        resolve({ code: error ? error.code : 0, stdoutBuffer, stderr: String(stderr), truncated: false }),
      ),
    ),
} as unknown as Account;

// Each row holds a command, its working directory and the expected result: null for no prompt,
// "reads" if live files are copied or moved from the live folder, "changes" if the live site may
// change or the text is unclear. Many rows come in near pairs, where a small difference such as
// `;` instead of `&&` flips the result.
test.each([
  // Commands that only print never need a prompt, whatever they read.
  ["grep -R price ~/www | head -n 3 2>/dev/null", dir, null],
  [`cat ${liveDir}/a.php && ls -la "$HOME/www"`, dir, null],
  ['for f in *.php; do echo "== $f > x"; sed -n 1,20p $f; done', dir, null],
  ["find . -name '*.php' | xargs grep -l '<a>'", liveDir, null],
  ["php -l a.php; curl -s -o /dev/null -w '%{http_code}' http://shop.example/", dir, null],
  ["LC_ALL=C ls; while IFS= read -r line; do echo $line; done < a.php; grep -r DB_HOST= .", dir, null],
  ['echo "Lines: $(grep -c "x y" a.php)"; if [ -f "$HOME/a" ]; then command -v php; fi', dir, null],
  ["title='Time for tea' grep -n 'a$' a.php | while read -r n; do [[ $n == 1* ]] && printf '%s' \"$n\"; done", dir, null],
  ["for d in css wp-content; do find $d -name '*.css' | wc -l; done; [ $? -eq 0 ] || (ls; pwd) 2>&1", dir, null],
  ["find . -name '*.php' -exec grep -l x {} + # which ones?", liveDir, null],
  ["find . -type f -exec wc -l {} \\; -exec php -l {} \\; | head -n $((2 + 3))", liveDir, null],
  // Neither do changes inside the staging copy.
  ["sed -i 's/a/b/' a.php && sed -Ei.bak 's/a+/b/g' css/*.css", dir, null],
  ["mkdir -p new && mv css new/css && rm -rf new a.php", dir, null],
  ["cat > new.php <<'EOF'\n<?php echo `ls`; $x > 1;\nEOF", dir, null],
  ["cat > a.html <<A\n<p class='a'>it's\nA\ncat > b.html <<'B'\n$x\nB", dir, null],
  ["grep -rlZ http: . | xargs -0 sed -i 's/http:/https:/g'", dir, null],
  ["find . -name '*.css' -exec sed -i s/a/b/ {} +", dir, null],
  ["touch notes.txt", home, null],
  [`cd ${dir} && touch a.php css/a.css && cat a.php`, liveDir, null],
  [`cd ${dir} && ls; touch a.php`, liveDir, "changes"],
  ["git add -A && git commit -qm 'Opening hours' && git fetch", liveDir, null],
  [`cp ${liveDir}/a.php .`, dir, "reads"],
  // Commands that may change the live site, or can't be parsed, need one.
  [`echo b > ${home}/www/a.php`, dir, "changes"],
  ["echo b > ~/www/a.php", dir, "changes"],
  [`cd ${home}/www && touch a.php`, dir, "changes"],
  ["cd ../www; touch a.php", dir, "changes"],
  ["touch p*l/a.php", home, "changes"],
  ["rm -rf *", home, "changes"],
  ["cp notes.txt .git/config", home, "changes"],
  ["mkdir .git", dir, "changes"],
  ["rm -f wp-content/uploads/a.jpg", dir, "changes"],
  ["cp -r /tmp/wp-content .", dir, "changes"],
  ["mv wp-content content && rm -f content/uploads/a.jpg", dir, "changes"],
  ["grep -Rl http: . | xargs sed -i s/http:/https:/", dir, "changes"],
  ["grep -Rl http: . | xargs rm", dir, "changes"],
  ["grep -l http: $(ls) | xargs sed -i s/http:/https:/", dir, "changes"],
  ["cat names.txt | xargs rm", dir, "changes"],
  [`find css | xargs rm ${liveDir}/a.php`, dir, "changes"],
  ["find css | xargs rm < names.txt", dir, "changes"],
  [`find css | xargs rm <<E\n${liveDir}/a.php\nE`, dir, "changes"],
  ["find . -name '*.css' -exec sed -i s/a/b/ {} +", home, "changes"],
  ["find . -name '*.css' -exec sh -c 'echo > $0' {} \\;", dir, "changes"],
  ["find -L . -name '*.css' -exec sed -i s/a/b/ {} +", dir, "changes"],
  ["find wp-content/uploads/ -type f | xargs rm", dir, "changes"],
  ["cat $(rm a.php)", dir, "changes"],
  ["python3 - <<'E'\nopen('x', 'w')\nE", dir, "changes"],
  ["cat <<E\n$(rm a.php)\nE", dir, "changes"],
  ["sed -n -i p a.php wp-content/uploads/a.php", dir, "changes"],
  ["npm run build", dir, "changes"],
  ["git pull", liveDir, "changes"],
  ["git push live main", liveDir, "changes"],
  // Variables that can make a command run another program.
  ["PATH=.:/bin ls", dir, "changes"],
  ["cat a.php; env LANG=C LD_PRELOAD=./a.so ls", dir, "changes"],
  ["echo $(BASH_ENV=a.php ls)", dir, "changes"],
  ["for PATH in .; do ls; done", dir, "changes"],
  ["read -r PATH < a.php; ls", dir, "changes"],
  ["set -k; ls PATH=.", dir, "changes"],
  ["set -A path .; ls", dir, "changes"],
  ["path=. ls", dir, "changes"],
  ["set -euo pipefail; set +e; file_path=. ls", dir, null],
  ["printf -vPATH .; ls", dir, "changes"],
  ["printf %s%n x PATH; ls", dir, "changes"],
  ['x=%n; printf "a$x" PATH; ls', dir, "changes"],
  // Quoted text isn't a command, and can't hide one.
  [`title="Time for tea" sed -i s/a/b/ ${home}/www/a.php`, dir, "changes"],
  [`a='x echo' cp a.php ${home}/www/a.php`, dir, "changes"],
  [`echo "Lines: $(grep -c "x" a.php > ${home}/www/a.php)"`, dir, "changes"],
  [`xargs -I 'x ls' rm ${home}/www/a.php`, dir, "changes"],
  [`echo "$(echo "<<E")"\nrm ${home}/www/a.php\nE`, dir, "changes"],
  [`cat <<E \\\n> ${home}/www/a.php\nE`, dir, "changes"],
  [`cat <<E-F\nE\ncat <<G\nE-F\nrm ${home}/www/a.php\nG`, dir, "changes"],
  ["ls # <<E\nrm a.php\nE", dir, "changes"],
  ["echo $(ls # )\nrm a.php)", dir, "changes"],
  ["find . -exec ls {} + -exec rm {} +", liveDir, "changes"],
  ["find . -exec grep + {} \\; -delete", liveDir, "changes"],
  ["find . -exec sh -c 'rm a.php' \\;", liveDir, "changes"],
  ["x=';'; find . -exec cat {} $x -delete \\;", liveDir, "changes"],
  ["find . -exec php {} \\;", liveDir, "changes"],
  ["php a.php -l", liveDir, "changes"],
  ["find . -exec php {} -l \\;", liveDir, "changes"],
  ["command rm a.php -v", liveDir, "changes"],
  // Arithmetic and expansions can hide commands and options.
  ["[[ 'a[$(touch made)]' -eq 0 ]]", dir, "changes"],
  ["test -v 'a[$(touch made)]'", dir, "changes"],
  ["read 'a[$(touch made)]' < a.php", dir, "changes"],
  ["x=$(cat a.php); [[ $x -gt 1 ]]", dir, "changes"],
  ["echo $((x))", dir, "changes"],
  ["echo $((*)+(*))", dir, "changes"],
  ["x=-delete; find . $x", dir, "changes"],
  ["x='?delete'; find . $x", dir, "changes"],
  ["set -- -delete; find . $1", dir, "changes"],
  ["x=.:-delete; IFS=:; find $x", dir, "changes"],
  ["ls() { rm a.php; }; ls", dir, "changes"],
  ["ls (#qe:./a.php:)", dir, "changes"],
  ["+ a.php", dir, "changes"],
  // Expansions that result in several words, including options.
  [`find ${home}/www {-delete,}`, dir, "changes"],
  [`find ${home}/www ?delete`, dir, "changes"],
  [`for f in *; do find ${home}/www $f; done`, dir, "changes"],
  [`x="1 rm"; echo ${home}/www/a.php | xargs -n $x cat`, dir, "changes"],
  [`echo ${home}/www/a.php | xargs -n {1,rm} cat`, dir, "changes"],
  ["test {-v,'a[$(touch made)]'}", dir, "changes"],
  ["test ?v 'a[$(touch made)]'", dir, "changes"],
  ["printf {-v,PATH} .; ls", dir, "changes"],
  ["read -r < a.php; find $REPLY", dir, "changes"],
  ['ls *.{php,css}; sort *.php; for f in *.php; do php -l "$f"; done', dir, null],
  // A file name may begin with a digit, like a file descriptor.
  ["cat a.php >&1.php", liveDir, "changes"],
  // Unpaired quotes can't hide a command.
  ["ls # don't\necho b > ~/www/a.php # won't", dir, "changes"],
  ["echo \"it's $(date)\" > ~/www/a.php; echo 'x'", dir, "changes"],
  ["grep '<<EOF' a.php\nrm ~/www/a.php\ncat <<EOF\nEOF", dir, "changes"],
])("%s in %s: %s", async (command, cwd, expected) => {
  // After `cd` with "&&", only the new folder counts. In `cd copy && ls; touch a.php`, the `;`
  // adds the old folder again, since `touch` also runs if `cd` failed. The file then counts in
  // both folders, one of them live.
  const places = placesUsed(command, cwd);
  // Null skips this step, but an empty list is truthy and passes through, so "only prints" stays
  // distinct from "unknown". For `rm -f wp-content/uploads/a.jpg` in the copy, `realpath` follows
  // the link to the live uploads, and `-m` lets it do so although `a.jpg` doesn't exist.
  const reached = places && (await resolvePlaces(session, places));
  // Entries of use "link" stay in. They are links found below a written tree or a carried folder,
  // through which a later command could reach live files, as in `mv wp-content content && rm -f
  // content/uploads/a.jpg`.
  const written = reached?.filter(({ use }) => use !== "read" && use !== "carried") ?? null;
  // No live path is listed here, so `affectedSite` can learn which folder is live only from
  // `copy`.
  const known = { home: "/home/ada", projectDir: null, sites: [] };
  const site = await affectedSite(written, {
    known,
    copy,
    isLive: true,
    // `realpathSync` throws for a missing path, such as a folder that the command would only
    // create, so such a path is returned unchanged.
    realPath: async (folder) => (existsSync(folder) ? realpathSync(folder) : folder),
    findSite: async (root) => ({ root, isOneOfSeveral: false }),
  });
  // Reading live files matters only for `cp` and `mv`, whose sources are "carried". `cat` on the
  // same file prints, gives no places and ends as null. A change takes precedence over a read in
  // the next line.
  const reads = reached?.some(({ use, real }) => use === "carried" && real.startsWith(liveDir));
  expect(site ? "changes" : reads ? "reads" : null).toBe(expected);
});

// An empty list means that Git doesn't run, null that the folders or the settings are uncertain.
// Folders add up, because any `cd` may fail: from `/a`, `cd b` adds `/a/b` and `cd /c` adds `/c`.
// A slow command such as `grep` does no harm after the last Git command, but gives null if another
// one follows.
test.each<[command: string, folders: string[] | null]>([
  ["ls; cat .git/HEAD | grep -v digit", []],
  ["git status && ls > /tmp/list", ["/a"]],
  ["g\\it diff", ["/a"]],
  ["'gi't diff", ["/a"]],
  ["env git diff", ["/a"]],
  ["find . -exec git diff {} +", ["/a"]],
  ['echo "$(git log | head -n 1)"; for f in *.php; do LANG=C grep x $f; done', ["/a"]],
  ["pwd; ls -la && git log | head -5; for f in a b; do LANG=C git log $f; done", ["/a"]],
  ["cd b && git diff && cd /c; git add -A", ["/a", "/a/b", "/c"]],
  ["cd '~/b' && git diff", ["/a", "/a/~/b", "~/b"]],
  ["cd {b,} && git diff", null],
  ["cd ~+/b && git diff", null],
  ["command cd b && git diff", null],
  ["builtin cd b && git diff", null],
  ["x=1 cd b && git diff", null],
  ["cd $x && git diff", null],
  ["cd b c && git diff", null],
  // The settings may change before Git reads them.
  ["cp b/config .git/config && git diff", null],
  ["mv b c; cd c && git diff", null],
  ["cat b > s/config; git diff", null],
  ['echo "$(git log | head -n 1)"; for f in *.php; do LANG=C grep x $f; done; git log', null],
  ["sleep 6; git diff", null],
  ["ls -laR /; git diff", null],
  ["head -n 1 pipe; git diff", null],
  ["pwd < pipe; git diff", null],
])("%s runs Git in %j", (command, folders) => expect(gitFolders(command, "/a")).toEqual(folders));

test("checking a long command is fast", () => {
  const begin = performance.now();
  // Repeats each piece to just under or exactly 20,000 characters, the longest text that
  // `placesUsed` still parses. Anything longer returns null at once and would measure nothing.
  // Unclosed quotes, here-documents and substitutions are where repeated scanning would cost most.
  for (const piece of ["<<a ", "<<a\n", "xargs -0 ", "'\"", "\\", "$(", "f()"])
    placesUsed(piece.repeat(20_000 / piece.length), "/");
  // The limit applies to all pieces together.
  expect(performance.now() - begin).toBeLessThan(3_000);
});
