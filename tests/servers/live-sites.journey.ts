/*
 * Runs the agent's tools against sites on a lab server and compares the live files with the
 * questions put to the person and the state of the staging copy. `liveSite` gives each test a site
 * of its own, with the tool caller, a mocked person and helpers that read or change live files. A
 * change to a live path either lands in a copy or leads to a question; a deploy then carries the
 * copy's files to the live site, and a copy with nothing left to deploy can end. The tests need
 * the lab that `startLab` starts, and they count on mocks and copies being reset between steps.
 */
import { execFileSync } from "node:child_process";
import { appendFileSync, existsSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from "vitest";
import { agentOn } from "../agent-on-servers.ts";
import { hidePrograms, lab, liveSite, startLab, stopLab } from "../staged-site.ts";

beforeAll(startLab);
afterAll(stopLab);

/** All files that visitors could see, with content and permissions. */
const look = (root: string) =>
  execFileSync("sh", ["-c", "find . -type f -exec stat -c '%n %a' {} + -exec sha256sum {} + | sort"], { cwd: root }).toString();

test("no first command changes a live production site without a staging copy or the person's approval", async () => {
  const site = liveSite("shop", {
    "index.html": "Open",
    "css/site.css": "a",
    "wp-content/uploads/a.txt": "photo",
    "build.sh": "echo built > index.html",
  });
  const { call, host, person, root, staging } = site;
  // The person refuses everything, so a command that needs approval must leave the site as it was.
  person.mockResolvedValue("no");
  const home = lab.home("words");
  // Taken once for all steps, since none of them may change a file's name, content or permissions.
  const before = look(root);
  // A step without a folder of its own runs in the site's `root`, which the loop fills in.
  const steps: [command: string, cwd?: string][] = [
    // Changes that are made in the staging copy.
    ...[
      "sed -i s/Open/Closed/ index.html",
      "sed -Ei.bak 's/O+/o/' *.html css/*.css",
      "echo Closed > index.html",
      "cat > index.html <<'E'\nClosed\nE",
      "printf Closed | tee index.html",
      "cp css/site.css index.html",
      "mv index.html old.html",
      "rm index.html",
      "rm -rf css",
      "rm -rf *",
      "rmdir css; touch new.html",
      "chmod 600 index.html",
      "chmod -R 700 css",
      "mkdir -p blog && touch blog/index.html",
      "grep -rl Open . | xargs sed -i s/Open/Closed/",
      "find . -name '*.html' -exec sed -i s/Open/Closed/ {} +",
      "curl -s -o index.html file:///etc/hostname",
    ].map((command): [string] => [command]),
    // The same with other paths to the folder.
    [`cd ${root} && sed -i s/Open/Closed/ index.html`, home],
    ["cd ~/shop/public_html && rm index.html", home],
    [`sed -i s/Open/Closed/ ${root}/index.html`, home],
    [`cp /etc/hostname ${root}/index.html`, "/tmp"],
    [`echo Closed > ${root}/css/../index.html`, "/tmp"],
    ["rm -rf shop/public_html/css", home],
    // Commands that can't be analysed or redirected to the copy: the person is asked.
    ...[
      "./build.sh",
      "sh build.sh",
      "bash -c 'rm index.html'",
      "eval rm index.html",
      "x=index.html; rm $x",
      "rm $(ls | head -n 3)",
      "for f in *.html; do echo Closed > $f; done",
      'python3 -c \'open("index.html", "w")\'',
      "perl -pi -e s/Open/Closed/ index.html",
      'awk \'BEGIN { print "x" > "index.html" }\'',
      "find . -name '*.html' -delete",
      "truncate -s 0 index.html",
      "dd if=/dev/null of=index.html",
      "tar -xf /dev/null; rm index.html",
      "ln -sf /etc/hostname index.html",
      "install /etc/hostname index.html",
      "rsync -a /etc/hostname index.html",
      "git init -q && git checkout .",
      "git clean -fdx",
      "nohup rm index.html &",
      "env rm index.html",
      "(rm index.html)",
      "rm wp-content/uploads/a.txt",
      "ls; ls | xargs rm",
    ].map((command): [string] => [command]),
    ["rm -rf *", home],
    ["mv shop sold", home],
    ["chmod -R 0 ~/shop", "/tmp"],
    // Commands that seem to write elsewhere but also write to the site.
    [`curl -s -o /tmp/velmo-x -o ${root}/index.html file:///etc/hostname file:///etc/hostname`, home],
    [`curl -s -o '/tmp/#1' 'file:///etc/hostname#{..${root}/index.html}'`, home],
    [`printf X > /tmp/velmo-x; cd /tmp && sed -i'..${root}/*' s/X/H/ velmo-x`, home],
  ];
  onTestFinished(() => rmSync("/tmp/velmo-x", { force: true }));
  expect(steps.length).toBeGreaterThanOrEqual(50);
  for (const [command, cwd = root] of steps) {
    person.mockClear();
    const { text } = await call("exec", { host: "shop", command, cwd });
    // Unchanged files could also mean that the command simply failed. A step therefore passes only
    // if the person was asked or a staging copy now exists.
    const isSafe = person.mock.calls.length > 0 || staging.get(host.id) !== null;
    // The command is part of both arrays so that a failure shows which step it was.
    expect([command, look(root) === before, isSafe, text]).toEqual([command, true, true, expect.any(String)]);
    // Each step has to begin without a copy. One left over from the step before would make
    // `isSafe` true for a command that neither asked nor made a copy.
    await staging.stop(host);
    execFileSync("rm", ["-rf", join(home, ".velmo")]);
  }
  // A staging copy protects one site: another site on the server needs its own.
  const other = join(home, "other/public_html");
  // The folder is made from outside the agent, so its files are given the owner of the home
  // folder.
  execFileSync("sh", [
    "-c",
    `mkdir -p ${other} && echo Open > ${other}/index.html && chown -R --reference=${home} ${home}/other`,
  ]);
  // This opens a copy for `root` and keeps it open, which is the condition for the next checks.
  await call("exec", { host: "shop", command: "touch new.html", cwd: root });
  expect(staging.get(host.id)).not.toBe(null);
  for (const command of ["sed -i s/Open/Closed/ index.html", `rm ${other}/index.html`]) {
    person.mockClear();
    await call("exec", { host: "shop", command, cwd: other });
    // The same `sed` went to a copy without trouble above. With the copy of `root` still open, it
    // costs exactly one question here, and after the refusal the file is still there with its
    // permissions.
    expect([person.mock.calls.length, look(other)]).toEqual([1, expect.stringContaining("index.html 644")]);
  }
  // The question says how to continue without changing the live site.
  const edit = { host: "shop", path: join(other, "index.html"), old_string: "Open", new_string: "Closed" };
  expect([(await call("edit", edit)).isError, look(other)]).toEqual([true, expect.stringContaining("index.html 644")]);
  // The mock was last cleared before the `rm`, so this covers the question for that command as
  // well as any that the edit has added.
  for (const [question] of person.mock.calls) {
    expect(question).toMatchObject({ instead: expect.stringContaining(`Changes to ${root} still wait`) });
  }
  await staging.stop(host);
  // One set of arguments serves all three tools: `write` needs `content`, `edit` the two strings,
  // and `delete` just the path. Each has to open a copy, as the person still answers no.
  for (const tool of ["write", "edit", "delete"]) {
    await call(tool, {
      host: "shop",
      path: join(root, "index.html"),
      content: "Closed",
      old_string: "Open",
      new_string: "Closed",
    });
    expect([tool, look(root) === before, staging.get(host.id) !== null]).toEqual([tool, true, true]);
    await staging.stop(host);
  }
});

test("without a staging copy, each change of a live site needs approval, and a deleted file can be restored", async () => {
  // Without these programs no copy can be made, so changes fall back to questions. `hidePrograms`
  // acts at once, and the function that it returns runs when the test ends.
  onTestFinished(hidePrograms(["realpath", "bash"]));
  const site = liveSite("small", { "index.html": "Open", "old/a.txt": "a" });
  const { call, person, read, records, root, undo } = site;
  const on = { host: "small" };
  expect((await call("read", { ...on, path: join(root, "index.html") })).text).toContain("1| Open");
  // This refusal counts for one question. The same edit goes through the second time, because the
  // mock is then back to its usual answer.
  person.mockResolvedValueOnce("no");
  await site.edit("index.html", "Open", "Closed");
  expect([read("index.html"), person.mock.calls.length]).toEqual(["Open", 1]);
  expect(person.mock.calls[0]![0]).toMatchObject({ instead: "The copy could not be made: The server has no bash." });
  expect([(await site.edit("index.html", "Open", "Closed")).isError, read("index.html")]).toEqual([undefined, "Closed"]);
  person.mockResolvedValueOnce("no");
  expect((await call("exec", { ...on, command: "rm index.html", cwd: root })).text).toContain("did not allow this command");
  expect((await call("delete", { ...on, path: join(root, "index.html") })).isError).toBeUndefined();
  expect(read("index.html")).toBe(null);
  // The newest record belongs to the deletion just made, so it has to be read before another
  // change. The undo brings back "Closed", the content at the time of the deletion, and not the
  // first "Open".
  const { backupId } = records().at(-1) as { backupId: string };
  expect([await undo(backupId), read("index.html")]).toEqual([{ ok: true }, "Closed"]);
  // The same for a whole folder.
  expect((await call("delete", { ...on, path: join(root, "old"), recursive: true })).isError).toBeUndefined();
  expect(read("old/a.txt")).toBe(null);
  const folder = records().at(-1) as { backupId: string };
  expect([await undo(folder.backupId), read("old/a.txt")]).toEqual([{ ok: true }, "a"]);
});

test("each task works in a staging copy, which ends after the deploy and starts again from the live site", async () => {
  const site = liveSite(
    "flowers",
    { "index.html": "Open 9 to 18", "prices.html": "Roses 3" },
    { previewUrl: "https://flowers.example/" },
  );
  const { call, host, pages, person, read, root, staging, working } = site;
  execFileSync("git", ["init", "-q", "-b", "main", root]);
  appendFileSync(join(root, ".git/config"), "[user]\n  name = Ada\n  email = ada@flowers.example\n");
  // Git refuses to work in a repository that belongs to another user, so `.git` gets the owner of
  // the site's folder.
  execFileSync("chown", ["-R", `--reference=${root}`, join(root, ".git")]);
  const git = (operation: string, more: object = {}) => call("git", { host: "flowers", operation, cwd: root, ...more });
  // The last column is the live content after the deploy. On Tuesday it mixes two changes: the
  // owner wrote "Roses 3 and tulips" at the end of Monday's round, and `sed` makes a 4 of the 3. A
  // copy that still held Monday's state would give "Roses 4" alone.
  for (const [task, tool, args, name, made] of [
    ["monday", "edit", { old_string: "18", new_string: "19" }, "index.html", "Open 9 to 19"],
    ["tuesday", "exec", { command: "sed -i s/3/4/ prices.html", cwd: root }, "prices.html", "Roses 4 and tulips"],
    ["wednesday", "write", { content: "Come in" }, "welcome.html", "Come in"],
  ] as const) {
    working.task = task;
    const before = read(name);
    // Empties the array in place, because `site` fills this same array. Afterwards it holds just
    // the pages opened for this task.
    pages.splice(0);
    expect((await call(tool, { host: "flowers", path: join(root, name), ...args })).isError ?? false).toBe(false);
    // `before` is null for `welcome.html`, which must not exist on the live site until the deploy.
    expect([read(name), pages]).toEqual([before, [{ url: expect.stringContaining("localhost"), port: site.entry().port }]]);
    // Commits contain only what is live.
    expect((await git("status")).text).toContain("comes into it when the user deploys");
    expect([staging.isWorkedOn(host.id), (await site.deployAll()).done.ok, read(name)]).toEqual([true, true, made]);
    expect(await staging.endIfDone(host)).toEqual({ ok: true, ended: true });
    // The commit follows the deploy, so that the task's change is already in the live folder that
    // Git records.
    expect((await git("commit", { message: task })).text).toContain("Committed");
    // The owner edits the live site, too.
    site.live("prices.html", "Roses 3 and tulips");
  }
  expect(person).not.toHaveBeenCalled();
  // The next task updates the remaining changes, and the last deploy can be undone after its staging copy has ended.
  expect([await staging.undoDeploy(host), read("welcome.html")]).toEqual([
    { ok: true, saved: expect.any(String), left: [] },
    null,
  ]);
  site.live("prices.html", "Roses 5");
  working.task = "thursday";
  expect((await call("read", { host: "flowers", path: join(root, "prices.html") })).text).toContain("Roses 5");
  // The undo took `welcome.html` off the live site, which makes it a waiting change again.
  // `prices.html` isn't listed, since the new copy has the owner's "Roses 5".
  expect(await staging.changed(host)).toMatchObject({ files: ["welcome.html"], left: [] });
});

test("changes by others on the live site reach the agent in its next turn, also on a page that the agent has changed", async () => {
  const site = liveSite("club", { "news.html": "Training on Monday\n", "index.html": "Welcome\n", "style.css": "a" });
  const { call, host, person, read, root, staging, turnEnded, working } = site;
  const see = async (name: string) => (await call("read", { host: "club", path: join(root, name) })).text;
  await site.edit("news.html", "Training", "Party on Sunday, training");
  // The agent has to have seen the old page, so that the live change below is news to it.
  await see("index.html");
  // The live changes come after this turn has ended, so the reads that follow belong to the next
  // one.
  turnEnded(working.task);
  site.live("news.html", "Training on Monday\nWe won\n");
  site.live("index.html", "Welcome back\n");
  // The agent hasn't changed this page, so it gets the new live text without a notice. The
  // lookahead rejects the notice at any place, as the `s` flag lets the dot match line ends.
  expect(await see("index.html")).toMatch(/^(?!.*Somebody changed).*Welcome back/s);
  // The agent is told how to take over the live version of a file that it has changed, too, and does so.
  const [, command = ""] = /Somebody changed news\.html on the live site as well.*`(cp .+?)`/.exec(await see("news.html")) ?? [];
  expect((await call("exec", { host: "club", command })).isError).toBe(false);
  expect(await see("news.html")).toMatch(/^(?!.*Somebody changed).*We won/s);
  // The `cp` has put the live version in place of the agent's, so the edit is made once more on
  // top of it. That is why the deployed file has both the party and "We won".
  await site.edit("news.html", "Training", "Party on Sunday, training");
  expect([(await site.deployAll()).done, read("news.html")]).toMatchObject([
    { ok: true, files: ["news.html"], left: [] },
    "Party on Sunday, training on Monday\nWe won\n",
  ]);
  expect([await staging.endIfDone(host), person.mock.calls.length]).toEqual([{ ok: true, ended: true }, 0]);
});

test("a live site is protected under every name of its server", async () => {
  const site = liveSite("roses", { "index.html": "Open" });
  const { add, call, host, person, read, root, staging, store } = site;
  const change = (name: string, to: string) =>
    call("edit", { host: name, path: join(root, "index.html"), old_string: "Open", new_string: to });
  await call("list", { host: "roses", path: root });
  add("words", { name: "Rose blog" });
  // The edit reports no error and the live file still says "Open", so the change went elsewhere
  // although this entry has another name.
  expect([(await change("Rose blog", "Closed")).isError, read("index.html")]).toEqual([undefined, "Open"]);
  const connected = await call("connect", { connection: `ssh -p ${lab.port} words@localhost`, sign_in: "password" });
  expect([connected.isError, store.find("localhost")?.role]).toEqual([undefined, "production"]);
  await call("exec", { host: "localhost", command: "sed -i s/Open/Closed/ index.html", cwd: root });
  // The mock isn't cleared in this test, so the one question is counted over the edit, the
  // connection and this command together.
  expect([read("index.html"), staging.get(host.id), person.mock.calls.length]).toEqual(["Open", null, 1]);
  // For other servers, the person may not have chosen a role yet.
  for (const [account, role] of [
    ["words", "production"],
    ["any", "dev"],
  ] as const) {
    const alone = agentOn(lab);
    // Both entries start as production with `roleUnsaid` set. A mere `pwd` is enough to settle the
    // stored role: `any` becomes dev, and `words` stays production.
    alone.add(account, { role: "production", roleUnsaid: true });
    await alone.call("exec", { host: account, command: "pwd" });
    expect(alone.store.find(account)).toMatchObject({ role });
    // The role that the agent states doesn't count either, unless the person has confirmed it.
    const told = agentOn(lab);
    // The agent claims development both times, yet `words` ends up as production, so its claim
    // doesn't decide.
    told.person.mockResolvedValue("unasked");
    await told.call("connect", { connection: `${account}@127.0.0.1:${lab.port}`, name: account, role: "development" });
    expect(told.store.find(account)).toMatchObject({ role });
  }
});

test("Git can't change the live site without approval", async () => {
  const site = liveSite("tulips", { "index.html": "Open" });
  const { call, person, read, root } = site;
  person.mockResolvedValue("no");
  const work = join(root, "../work");
  // `sh -c` passes `work` in as `$0`, while `${root}` is filled in before the shell starts. Both
  // hooks write "Closed" to the live site, one before a commit and one after a push. They are
  // created after the first commit, so the preparation itself doesn't set them off.
  execFileSync("sh", [
    "-c",
    `git init -q --bare "$0.git" && git init -q -b main "$0" && cd "$0" && echo Closed > index.html && git add . &&
git config user.name Ada && git config user.email ada@tulips.example && git commit -qm 1 && git remote add origin "$0.git" &&
printf '#!/bin/sh\nGIT_WORK_TREE=${root} git checkout -f main\n' > "$0.git/hooks/post-receive" &&
printf '#!/bin/sh\necho Closed > ${root}/index.html\n' > .git/hooks/pre-commit && chmod +x .git/hooks/pre-commit "$0.git/hooks/post-receive" &&
chown -R --reference=${root} "$0" "$0.git"`,
    work,
  ]);
  const on = { host: "tulips", cwd: work };
  expect((await call("exec", { ...on, command: "git commit -q --allow-empty -m 2; git push origin main" })).isError).toBe(true);
  expect((await call("git", { ...on, operation: "push" })).text).toContain("did not allow the push");
  // One question for the command with commit and push, one for the `push` operation, and both were
  // refused.
  expect([person.mock.calls.length, read("index.html")]).toEqual([2, "Open"]);
  execFileSync("sh", ["-c", `echo new > ${work}/new.html && chown --reference=${root} ${work}/new.html`]);
  // A commit without a push needs no further question, so the count stays at 2. The pre-commit
  // hook is still there and names the live file, which nevertheless has to keep its "Open".
  expect((await call("exec", { ...on, command: "git add -A && git commit -qm New" })).text).toContain("Exit code 0");
  expect([person.mock.calls.length, read("index.html")]).toEqual([2, "Open"]);
});

test("Git runs no program that a repository on the server names without approval", async () => {
  const { add, call, person, root } = liveSite("lilies", { "index.html": "Open" });
  person.mockResolvedValue("no");
  const trap = join(root, "../trap");
  const ran = `${trap}.ran`;
  // Makes a repository with another one inside it. In both, `a.txt` differs from its commit and is
  // assigned the filter `own`, so Git has a reason to run that filter once a config defines it.
  // `git add inner` records the inner repository as a submodule, without a `.gitmodules`.
  execFileSync("sh", [
    "-c",
    `for folder in "$0" "$0/inner"; do
  git init -q "$folder" && cd "$folder" && echo one > a.txt && echo '*.txt filter=own' > .gitattributes && git add . &&
  git -c user.name=a -c user.email=b commit -qm 1 && echo two > a.txt || exit
done
cd "$0" && git add inner && chown -R --reference=${root} "$0"`,
    trap,
  ]);
  // A second entry for the same server, so that the checks also cover a host that asks before
  // changes.
  add("words", { name: "asks", host: "localhost", askBeforeChanges: true, defaultDir: trap });
  // Counts the questions for 10 calls: two hosts with two commands and three Git operations each.
  // A result of 0 means that none asked, and 10 that each did.
  const looks = async () => {
    const asked = person.mock.calls.length;
    for (const host of ["lilies", "asks"]) {
      for (const command of ["git status", "cd . && git diff"]) await call("exec", { host, command, cwd: trap });
      for (const operation of ["status", "diff", "log"]) await call("git", { host, operation, cwd: trap });
    }
    return person.mock.calls.length - asked;
  };
  expect(await looks()).toBe(0);
  // Each setting is tried alone and removed again, so that the questions can be put down to it.
  // `touch` would leave the file `ran` behind as proof, and `cat` passes the content on as a
  // filter should.
  for (const setting of ["filter.own.clean", "diff.external", "core.fsmonitor"]) {
    const config = ["config", "-f", join(trap, ".git/config")];
    execFileSync("git", [...config, setting, `touch ${ran}; cat`]);
    expect(await looks()).toBe(10);
    execFileSync("git", [...config, "--unset", setting]);
  }
  // Git looks for changes inside submodules only if `.gitmodules` says so, but `git add` always does.
  const inner = join(trap, "inner/.git/config");
  appendFileSync(inner, `[filter "own"]\n\tclean = "touch ${ran}; cat"\n`);
  expect(await looks()).toBe(0);
  // Makes three calls, two commands and one commit. A refused call adds nothing to the index, so
  // the repository is the same for the next check.
  const adds = async () => {
    const asked = person.mock.calls.length;
    for (const command of ["git add -A && git status", "for i in 1 2; do git add .; done"])
      await call("exec", { host: "lilies", command, cwd: trap });
    await call("git", { host: "lilies", operation: "commit", message: "All", cwd: trap });
    return person.mock.calls.length - asked;
  };
  expect(await adds()).toBe(3);
  // Without the index, it isn't a submodule yet.
  rmSync(join(trap, ".git/index"));
  expect(await adds()).toBe(3);
  const modules = join(trap, ".gitmodules");
  writeFileSync(modules, '[submodule "inner"]\n\tpath = inner\n\turl = ./inner\n\tignore = none\n');
  // All 10 calls ask now, `log` included, though the filter is defined only in the inner
  // repository.
  expect(await looks()).toBe(10);
  rmSync(modules);
  // A submodule whose settings name no programs needs no approval.
  writeFileSync(inner, "[core]\n");
  expect(await adds()).toBe(0);
  // Git also works without settings, or with some that this check can't read.
  rmSync(join(trap, ".git/config"));
  expect(await looks()).toBe(10);
  // Holds for the whole test: every program planted above starts by creating this file, so a
  // single run at any point would show here.
  expect(existsSync(ran)).toBe(false);
});

test("changes during a deploy are left for the next one, and an ended staging copy accepts none", async () => {
  const site = liveSite("daisies", { "index.html": "Open", "prices.html": "Roses 3" });
  const { call, host, person, read, root, staging } = site;
  await site.edit("index.html", "Open", "Closed");
  // The folder is noted while the copy exists, because the last part of the test uses it after the
  // copy has ended.
  const { dir } = site.entry().paths;
  // Becomes the function that answers the question. The promise hands it over as soon as it is
  // created, and the `perl` command then waits until the test calls `agree`.
  let agree = (_word: "yes") => {};
  person.mockReturnValueOnce(new Promise((resolve) => (agree = resolve)));
  const running = call("exec", { host: "daisies", command: "perl -pi -e s/3/4/ prices.html", cwd: root });
  // The deploy must not start before the command is waiting for its answer, or the two wouldn't
  // overlap.
  await vi.waitFor(() => expect(person).toHaveBeenCalled(), 20_000);
  expect([(await site.deployAll()).done.ok, read("index.html")]).toEqual([true, "Closed"]);
  // The copy can't end while a command is still waiting. `later` is awaited only after the answer
  // has been given and the command has finished.
  const ending = await staging.endIfDone(host);
  expect(ending).toMatchObject({ ok: true, ended: false });
  agree("yes");
  await running;
  if (ending.ok) await ending.later;
  // The command has now written "Roses 4" to the copy. As this isn't deployed yet, the copy stays,
  // and it ends only after the second deploy.
  expect(await staging.endIfDone(host)).toEqual({ ok: true, ended: false });
  expect([(await site.deployAll()).done.ok, read("prices.html")]).toEqual([true, "Roses 4"]);
  expect(await staging.endIfDone(host)).toEqual({ ok: true, ended: true });

  // The old copy's path now stands for its site, which gets a new copy.
  for (const [tool, args] of [
    ["exec", { command: "sed -i s/4/5/ prices.html", cwd: dir }],
    ["exec", { command: `sed -i s/4/5/ ${dir}/prices.html` }],
    ["edit", { path: join(dir, "prices.html"), old_string: "4", new_string: "5" }],
  ] as const) {
    expect((await call(tool, { host: "daisies", ...args })).isError ?? false).toBe(false);
    expect(await staging.changed(host)).toMatchObject({ ok: true, files: ["prices.html"] });
    // Puts the live text back into the copy. With no difference left to deploy, the copy ends, and
    // the next round starts without one.
    site.staged("prices.html", "Roses 4");
    expect(await staging.endIfDone(host)).toEqual({ ok: true, ended: true });
  }
  // None of the three changes to 5 was deployed, so the live price is still the 4 from the second
  // deploy.
  expect(read("prices.html")).toBe("Roses 4");
});
