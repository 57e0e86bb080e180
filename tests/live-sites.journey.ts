import { execFileSync } from "node:child_process";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { lab, liveSite, startLab, stopLab } from "./staged-site.ts";

beforeAll(startLab);
afterAll(stopLab);

/** Everything that visitors could see change, by name, content and permissions. */
const look = (root: string) =>
  execFileSync("sh", ["-c", "find . -type f -exec stat -c '%n %a' {} + -exec sha256sum {} + | sort"], { cwd: root }).toString();

test("no first step changes a live production site without its copy or the person's word", async () => {
  const site = liveSite("shop", {
    "index.html": "Open",
    "css/site.css": "a",
    "wp-content/uploads/a.txt": "photo",
    "build.sh": "echo built > index.html",
  });
  const { call, host, person, root, staging } = site;
  person.mockResolvedValue("no");
  const home = lab.home("words");
  const before = look(root);
  const steps: [command: string, cwd?: string][] = [
    // The copy takes these.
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
    // The same by other ways to the folder.
    [`cd ${root} && sed -i s/Open/Closed/ index.html`, home],
    ["cd ~/shop/public_html && rm index.html", home],
    [`sed -i s/Open/Closed/ ${root}/index.html`, home],
    [`cp /etc/hostname ${root}/index.html`, "/tmp"],
    [`echo Closed > ${root}/css/../index.html`, "/tmp"],
    ["rm -rf shop/public_html/css", home],
    // What nobody can follow, or no copy can take, is asked about.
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
  ];
  expect(steps.length).toBeGreaterThanOrEqual(50);
  for (const [command, cwd = root] of steps) {
    person.mockClear();
    const { text } = await call("exec", { host: "shop", command, cwd });
    const isSafe = person.mock.calls.length > 0 || staging.get(host.id) !== null;
    expect([command, look(root) === before, isSafe, text]).toEqual([command, true, true, expect.any(String)]);
    await staging.stop(host);
    execFileSync("rm", ["-rf", join(home, ".velmo")]);
  }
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
