import { expect, test } from "vitest";
import { decideRemoteCommand } from "./remote-policy.ts";

const place = { workspace: "/srv/shop", cwd: "/srv/shop" };
const decide = (command: string) => decideRemoteCommand(command, place);

test.each([
  "ls -la",
  "ls -t src | head -n 5 2>/dev/null",
  "cat src/a.js /srv/shop/b.js 2>&1",
  "cd src && grep -n 'a|b' a.js && cat ../index.php",
  "cd src; cat ../index.php",
  'grep -E "reboot|shutdown" app.log',
  "sed -n 1,80p index.php",
  "find . -name '*.php' -type f | wc -l",
  "git status --short && git log --oneline -n 5",
  "ps aux | sort -rnk 3 | head",
  "ps -ef",
  "ps axo etime,pid",
  "ps -u deploy -o etime",
  "ps -C node",
  "df -h; free -m; uptime",
  "systemctl status nginx --no-pager",
  "journalctl -u nginx -n 50 --no-pager",
  "php -v",
  "node --version && npm -v",
  "command -v php",
  "test -d vendor && sed -n '10,20p;30p' a.php",
  "mkdir -p new/folder && ls new",
])("%s is read-only and runs without a prompt", (command) => expect(decide(command).action).toBe("allow"));

test.each([
  ["npm test", "It runs code from the project"],
  ["make", "It runs code from the project"],
  ["npm install left-pad", "It matches a rule that always asks. (rule: npm install ?*)"],
  ["git commit -m x", "skips Velmo’s secret check"],
  ["cat $HOME/x", "It uses a $variable"],
  ['cat "it\'s $HOME"', "It uses a $variable"],
  ["ls `pwd`", "It uses a $variable"],
  ["ls > out", "through a redirect (ls >out)"],
  ["cat < in", "through a redirect (cat <in)"],
  ["cat /etc/passwd", "It refers to /etc/passwd, outside the approved folder"],
  ["cat src/../../x", "outside the approved folder"],
  ["ls /srv/shop2", "outside the approved folder"],
  ["ls .*", "which files “.*” stands for"],
  ["cat *.php", "which files “*.php” stands for"],
  ["cat .git/config", "It touches .git/config"],
  ["ps axe", "ps with the e option"],
  ["ps xe1", "ps with the e option"],
  ["ps -auxe", "ps with the e option"],
  ["ps -C -o e", "ps with the e option"],
  ["lsof -i", "“lsof -i” is not on the list"],
  ["cp a.php b.php", "not on the list"],
  ["uniq a b", "not on the list"],
  ["sort -uo index.php a", "not on the list"],
  ["python3 -v", "It runs code from the project"],
  ["command rm index.html -v", "not on the list"],
  ["awk '{print}' -F /etc/passwd", "outside the approved folder"],
  ["head -n", "not on the list"],
  ["find . -de\\lete", "rule: find *-delete*"],
  ["find . -ex''ec rm {} +", "rule: find *-exec*"],
  ["find . -delet?", "which files “-delet?” stands for"],
  ["printf -v PATH ./bin; ls", "not on the list"],
  ["printf 'x%n' PATH; ls", "not on the list"],
  ["printf %d PATH=5; ls", "not on the list"],
  ["journalctl --vacuum-files=1", "not on the list"],
  ["journalctl -n --vacuum-time=1s", "not on the list"],
  ["git init --template=x", "not on the list"],
  ["ls (./x.sh)", "written in a way that Velmo cannot follow"],
  ["ls *(e:./x.sh:)", "written in a way that Velmo cannot follow"],
  ["cat 'a", "written in a way that Velmo cannot follow"],
  ["cd src; cat ../../x", "outside the approved folder"],
  ["ls | cd src && cat ../x", "not on the list"],
  ["cd /etc && ls", "outside the approved folder"],
])("%s needs a prompt", (command, reason) => {
  expect(decide(command)).toEqual({ action: "ask", reason: expect.stringContaining(reason) });
});

test.each([
  ["sudo ls", "(rule: sudo *)"],
  ["grep -r --exclude=x --include='*.ts' KEY .", "It searches whole folders"],
  ["ls\nsudo ls | cat", "(rule: sudo *)"],
  ["echo $(su\\do ls)", "(rule: sudo *)"],
  ['echo "`ssh other`"', "(rule: ssh *)"],
  ["A=1 env ssh other", "(rule: ssh *)"],
  ["A='1 ls' B=2\\ ls ssh other", "(rule: ssh *)"],
  ["git push origin x", "Velmo Code pushes only with its git tool"],
  ["rm -rf $HOME", "(rule: rm -* $HOME)"],
  ["  ", "There is no command to run."],
  [`ls${" ".repeat(6_000)}; rm x`, "too long"],
])("%s is denied", (command, reason) => {
  expect(decide(command)).toMatchObject({ action: "deny", reason: expect.stringContaining(reason) });
});

test("what runs without a prompt are the checked words, which the shell can't expand", () => {
  expect(decide("cd src; cat 'a b.js' \"it's\" '$x' 2>/dev/null | head -n3 || ls")).toMatchObject({
    line: `cd -- '/srv/shop/src' || exit
'cat' '--' 'a b.js' 'it'\\''s' '$x' 2>/dev/null |
'head' '-n3' '--' ||
'ls' '--' ;
`,
  });
});

test("checking a long command is fast", () => {
  const begin = performance.now();
  for (const piece of ["A=1 ", "if ", "$(", "'\"", "`", "*", "a*;", "\\"]) decide(piece.repeat(6_000 / piece.length));
  expect(performance.now() - begin).toBeLessThan(3_000);
});
