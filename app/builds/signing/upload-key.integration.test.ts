/*
 * Runs the life of an upload key from creation to backup and restore, with real command line tools
 * on temporary folders. Before each test, the shared variables get a new project and a new
 * computer, which is a fake secret store plus an empty folder of key copies. Each simulated build
 * takes the person's answers in advance and reports the questions that were asked. Giving a
 * project to a second computer shows what survives when only the project's files are there. The
 * steps within a test build on each other, so their order matters.
 */
import { execFileSync } from "node:child_process";
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeEach, expect, test, vi } from "vitest";
import { exportKey, importKey, newPassphrase } from "./backup.ts";
import { buildTools, inspectAab, inspectApk } from "./inspect.ts";
import { createKeyCopies } from "./key-copies.ts";
import { type KeySecrets, keyPaths } from "./key-files.ts";
import { ensureUploadKey, injectedSigningEnv, type KeyAnswer, type KeyQuestion } from "./upload-key.ts";

/**
 * Projects, computers and the SDK folder all lie below this folder, so one removal at the end
 * cleans up everything.
 */
const root = mkdtempSync(join(tmpdir(), "velmo-keys-"));
afterAll(() => rmSync(root, { recursive: true, force: true }));

/** Fake secret store that decrypts only for the same user. */
const storeOf = (user: string): KeySecrets => ({
  // Reversing the bytes keeps the password from appearing as readable text. The user's name is
  // sealed with it, so that `decrypt` can tell whose text it is.
  encrypt: (text) => Buffer.from(JSON.stringify([user, text])).reverse(),
  decrypt(sealed) {
    // `reverse` works in place, so the bytes are copied first and the caller's buffer stays
    // unchanged.
    const [owner, text] = JSON.parse(Buffer.from(sealed).reverse().toString());
    // readKeyPassword catches this and throws its own message about another account or computer.
    if (owner !== user) throw new Error("sealed for somebody else");
    return text;
  },
});

/** Makes short-lived Java programs start faster. */
const env = { ...process.env, JAVA_TOOL_OPTIONS: "-XX:TieredStopAtLevel=1 -XX:+UseSerialGC" };
/**
 * Shared by projects and computers, so no number is used twice: the first test gets `Café 1`,
 * `user 2` and `data 2`.
 */
let count = 0;
let dir: string;
let file: string;
let props: string;
/**
 * Has the shape that ensureUploadKey, exportKey and importKey take, so tests can spread it and
 * override single fields.
 */
let home: { secrets: KeySecrets | null; copies: ReturnType<typeof createKeyCopies>; env: NodeJS.ProcessEnv };

beforeEach(() => {
  dir = newProject();
  // The parentheses make this an assignment to the outer variables. Without them, the brace would
  // start a block.
  ({ file, props } = keyPaths(dir));
  home = newComputer();
});

function newProject() {
  // Tests the locale too: Java can't open this path without UTF-8.
  const project = join(root, `Café ${++count}`);
  mkdirSync(project);
  return project;
}
/**
 * The user is evaluated before the folder, so the increment comes first and both get the same
 * number.
 */
const newComputer = () => ({ secrets: storeOf(`user ${++count}`), copies: createKeyCopies(join(root, `data ${count}`)), env });

/** Simulates one build. `answers` are the person's answers to the prompts, in order. */
async function keyFor(project: string, answers: (KeyAnswer | null)[] = [], computer = home, packages: string[] = []) {
  // An unexpected question throws, so a build that prompts too often fails its test.
  const ask = vi.fn(async (_question: KeyQuestion) => {
    if (!answers.length) throw new Error("nothing is left to answer");
    return answers.shift()!;
  });
  // The default for `computer` is evaluated on each call, so it is the `home` of the current test.
  const key = await ensureUploadKey(project, { appName: "Notes, +1", packages, ...computer, ask });
  // `shift` empties the caller's array, so an answer left over means that an expected question was
  // never asked. A rejected build doesn't reach this line.
  expect(answers).toEqual([]);
  // Turns each question into a short text. `gone, copy` means that the copy belongs to this app in
  // this folder; `gone, copy of /x` names the folder of another owner. Without a copy, the owner
  // is left out.
  const asked = ask.mock.calls.map(([{ trouble, hasCopy, owner }]) => {
    const whose = owner?.isHere ? "" : ` of ${owner?.folder}`;
    return `${trouble}${hasCopy ? `, copy${whose}` : ""}`;
  });
  return { ...key, asked };
}

/**
 * The identity is passed with each call, so commits work on a machine without Git settings. Runs
 * in the current `dir` and throws if Git fails.
 */
const git = (...words: string[]) =>
  execFileSync("git", ["-c", "user.name=a", "-c", "user.email=a@b.c", ...words], { cwd: dir, stdio: "pipe" }).toString();

test("uses the same key for each build, and reads the signer of APK and AAB files", async () => {
  const key = await keyFor(dir);
  expect(key).toMatchObject({ created: true, migrated: false, asked: [] });
  // The second build has to decrypt the stored password, so an equal password also proves the
  // round trip through the secret store.
  expect(await keyFor(dir)).toMatchObject({ created: false, sha256: key.sha256, password: key.password, asked: [] });
  expect(readFileSync(props, "utf8")).not.toContain(key.password);

  const sdk = join(root, "sdk");
  mkdirSync(join(sdk, "build-tools"), { recursive: true });
  // As plain text, `9.0.0` would sort after `29.0.3`. Both names link to the same tools, so only
  // the numeric order of buildTools is tested.
  for (const version of ["9.0.0", "29.0.3"])
    symlinkSync("/usr/lib/android-sdk/build-tools/debian", join(sdk, "build-tools", version));
  // Letters sort after digits, so this folder would count as the newest if names without a leading
  // digit weren't filtered out.
  mkdirSync(join(sdk, "build-tools", "preview"));
  const tools = { env: { ...env, ANDROID_HOME: sdk } };
  expect(buildTools(tools.env)?.aapt2).toContain("29.0.3");

  // The apostrophe in the label checks that parseBadging reads past a quote inside the name.
  // `hasCode` is false because the package contains no code.
  writeFileSync(
    join(dir, "AndroidManifest.xml"),
    `<manifest xmlns:android="http://schemas.android.com/apk/res/android" package="com.example.notes"><application android:label="Ada's Notes" android:hasCode="false"/></manifest>`,
  );
  const [apk, aab] = [join(dir, "app.apk"), join(dir, "app.aab")];
  // These calls don't go through `run`, which sets the locale itself on Linux, so it is set here
  // for the `é` in the path. `cwd` makes the relative manifest path work.
  const signing = { cwd: dir, env: { ...env, LC_ALL: "C.UTF-8", ...injectedSigningEnv(key) } };
  // Name of the variable in which injectedSigningEnv supplies the password. The signing tools get
  // this name as an argument, not the password itself.
  const password = "ORG_GRADLE_PROJECT_android.injected.signing.store.password";
  const versions = ["--version-code", "7", "--version-name", "1.2.0", "--min-sdk-version", "24", "--target-sdk-version", "29"];
  const framework = "/usr/share/android-framework-res/framework-res.apk";
  // aapt2 links both files in the same way, so `app.aab` is a bundle in name only. That is enough
  // here, because inspectAab reads nothing but the signer.
  for (const out of [apk, aab]) {
    execFileSync("aapt2", ["link", "-I", framework, "--manifest", "AndroidManifest.xml", ...versions, "-o", out], signing);
  }
  // Numbers are expected as text, because parseBadging returns what its patterns captured.
  const about = {
    package: "com.example.notes",
    versionCode: "7",
    versionName: "1.2.0",
    label: "Ada's Notes",
    minSdk: "24",
    targetSdk: "29",
  };
  // For the APK, signerOf turns the DOES NOT VERIFY failure of apksigner into null. For the AAB,
  // null means that the output of keytool holds no fingerprint.
  expect(await inspectApk(apk, tools)).toEqual({ certSha256: null, ...about });
  expect(await inspectAab(aab, tools)).toEqual({ certSha256: null });

  execFileSync(
    "apksigner",
    ["sign", "--ks", key.file, "--ks-key-alias", key.alias, "--ks-pass", `env:${password}`, apk],
    signing,
  );
  execFileSync("jarsigner", ["-keystore", key.file, "-storepass:env", password, aab, key.alias], signing);
  // keytool prints the fingerprint in capitals with colons, apksigner in small letters without
  // them. Both match the key because parseCertSha256 reduces them to 64 lowercase digits.
  expect(await inspectApk(apk, tools)).toEqual({ certSha256: key.sha256, ...about });
  expect(await inspectAab(aab, tools)).toEqual({ certSha256: key.sha256 });
});

test("Git ignores the key, and a key deleted by `git clean -x` is restored", async () => {
  git("init", "-q");
  // Has no line break at the end, so ensureGitignore must add one. Otherwise its comment would be
  // joined to `dist`.
  writeFileSync(join(dir, ".gitignore"), "dist");
  const { sha256 } = await keyFor(dir);
  expect(readFileSync(join(dir, ".gitignore"), "utf8")).toMatch(/^dist\n#.*\n\.velmo\/keys\/\n$/);
  // Another branch may lack the project's `.gitignore`.
  git("clean", "-fdq", ".gitignore");
  rmSync(join(dir, ".gitignore"), { force: true });
  git("add", "-A");
  git("commit", "-qm", "all");
  // Even without the project's `.gitignore`, the `*` in the key folder's own file hides the key,
  // and that file too.
  expect(git("ls-files")).toBe(".velmo/build-state.json\n");
  // Without `-x`, Git leaves ignored files alone, so the key is still there and nothing is asked.
  git("clean", "-fdq");
  expect(await keyFor(dir)).toMatchObject({ sha256, asked: [] });

  // With `-x`, the ignored key goes too. The committed build state stays and still names the key,
  // so the build finds the matching copy.
  git("clean", "-fdxq");
  expect(await keyFor(dir, ["copy"])).toMatchObject({ sha256, asked: ["gone, copy"], created: false });
  // Also works if the project's own record is gone.
  rmSync(join(dir, ".velmo"), { recursive: true });
  // With the build state gone, the fingerprint can only come from this computer's list of
  // projects, which is looked up by folder.
  expect(await keyFor(dir, ["copy"])).toMatchObject({ sha256, asked: ["gone, copy"] });
});

test("prompts before signing a released app with another key", async () => {
  const { sha256 } = await keyFor(dir);
  const passphrase = newPassphrase();
  const backup = join(dir, "backup.velmokey");
  await exportKey(dir, backup, passphrase, home);

  // A clone on another computer contains the fingerprint of the key, but not the key.
  const clone = newProject();
  mkdirSync(join(clone, ".velmo"));
  writeFileSync(join(clone, ".velmo/build-state.json"), readFileSync(join(dir, ".velmo/build-state.json")));
  const elsewhere = newComputer();
  // The null answer declines the question. The build must then fail and not quietly create a key.
  await expect(keyFor(clone, [null], elsewhere)).rejects.toThrow("no longer in .velmo/keys");
  expect(existsSync(keyPaths(clone).file)).toBe(false);
  // Imitates a person's typing: a leading space, small letters, and spaces for the hyphens.
  const typed = ` ${passphrase.toLowerCase().replaceAll("-", " ")}`;
  // The question mentions no copy, because this computer has never held the key.
  expect(await keyFor(clone, [{ backup, passphrase: typed }], elsewhere)).toMatchObject({
    sha256,
    created: false,
    asked: ["gone"],
  });

  // A backup of another app's key isn't accepted as this app's key.
  const other = newProject();
  const theirs = await keyFor(other, [], elsewhere);
  const wrong = join(other, "backup.velmokey");
  await exportKey(other, wrong, passphrase, elsewhere);
  rmSync(keyPaths(clone).file);
  // The wrong backup doesn't end the build: a second question follows with the trouble `another`.
  // The copy it offers was stored when the key was restored above.
  expect(await keyFor(clone, [{ backup: wrong, passphrase }, "copy"], elsewhere)).toMatchObject({
    sha256,
    asked: ["gone, copy", "another, copy"],
  });
  // After the person created a new key, the next build asks for confirmation.
  rmSync(keyPaths(clone).file);
  const hurried = await keyFor(clone, ["new"], elsewhere);
  expect([sha256, theirs.sha256]).not.toContain(hurried.sha256);
  // Choosing the copy undoes the replacement and brings back the first key.
  expect(await keyFor(clone, ["copy"], elsewhere)).toMatchObject({ sha256, asked: ["replaced, copy"] });
  rmSync(keyPaths(clone).file);
  const fresh = await keyFor(clone, ["new"], elsewhere);
  // Here the person confirms the new key instead. The confirmation is recorded, so the build after
  // this one asks nothing.
  expect(await keyFor(clone, ["use"], elsewhere)).toMatchObject({ sha256: fresh.sha256, asked: ["replaced, copy"] });
  expect(await keyFor(clone, [], elsewhere)).toMatchObject({ sha256: fresh.sha256, asked: [], created: false });
});

test("an app has one key in all folders, and another project gets it only after a prompt that names its owner", async () => {
  const notes = ["com.example.notes"];
  const { sha256 } = await keyFor(dir, [], home, notes);
  // A nested project may have another author.
  const inside = join(dir, "android");
  mkdirSync(inside);
  // The nested folder has no record of its own, so the key is found through the package name. Its
  // owner is the parent folder, which doesn't count as the same place.
  await expect(keyFor(inside, [null], home, notes)).rejects.toThrow("Google Play and phones take no update without it");
  // Restoring the copy also records `inside` as the folder that used this key last. This is why
  // the later questions name `inside` and not `dir`.
  expect(await keyFor(inside, ["copy"], home, notes)).toMatchObject({ sha256, asked: [`gone, copy of ${dir}`] });
  expect(await keyFor(inside, [], home, notes)).toMatchObject({ sha256, asked: [] });

  // Attack: the fingerprint can be read from a released app and copied into another project.
  const foreign = newProject();
  mkdirSync(join(foreign, ".velmo"));
  // The claim alone must not make the project an owner. ownerOf uses this computer's records, so
  // the question still names the real folder.
  writeFileSync(join(foreign, ".velmo/build-state.json"), JSON.stringify({ uploadKey: sha256 }));
  const other = await keyFor(foreign, ["new"], home, notes);
  expect(other.asked).toEqual([`gone, copy of ${inside}`]);
  expect(other.sha256).not.toBe(sha256);
  expect((await keyFor(foreign, ["use"], home, notes)).asked).toEqual([`replaced, copy of ${inside}`]);
  const linked = newProject();
  mkdirSync(join(linked, ".velmo"));
  // The link leads to a real, working key. The build must refuse it because of the link, before
  // using what lies behind it.
  symlinkSync(join(dir, ".velmo/keys"), join(linked, ".velmo/keys"));
  await expect(keyFor(linked)).rejects.toThrow("leads out of the project's folder");

  // The person has confirmed two keys for one package name, so there are no more prompts.
  expect(await keyFor(foreign, [], home, notes)).toMatchObject({ sha256: other.sha256, asked: [] });
  // This build makes `dir` the key's last folder again, which the final question of this test
  // relies on.
  expect(await keyFor(dir, [], home, notes)).toMatchObject({ sha256, asked: [] });

  // Another project in the same folder counts as another app.
  rmSync(join(dir, ".velmo"), { recursive: true });
  // The folder matches but the package name is new to the key, so `isHere` is false and the
  // question names `dir` as another owner.
  const diary = await keyFor(dir, ["new"], home, ["com.example.diary"]);
  expect(diary.asked).toEqual([`gone, copy of ${dir}`]);
});

test("rejects a build state with Git conflict markers instead of creating a new key", async () => {
  await keyFor(dir);
  const state = join(dir, ".velmo/build-state.json");
  const conflict = `<<<<<<< HEAD\n${readFileSync(state, "utf8")}=======\n{}\n>>>>>>> other\n`;
  writeFileSync(state, conflict);
  // With the key gone as well, a build that took the unreadable state for an empty one would
  // create a new key.
  rmSync(file);
  await expect(keyFor(dir)).rejects.toThrow(/build-state\.json can't be read; .* repair it/);
  expect(existsSync(file)).toBe(false);
  // The file must keep both sides of the conflict, so that the person can still resolve it.
  expect(readFileSync(state, "utf8")).toBe(conflict);
});

test("prompts for a key that can't be opened, and preserves it until it is replaced", async () => {
  const { sha256 } = await keyFor(dir);
  const key = readFileSync(file);
  const sealed = readFileSync(props);
  // Each row holds a way to damage the key, the message expected after declining, and optionally
  // another computer. The last row changes no file: the other user's secret store fails to
  // decrypt.
  const damages: [damage: () => void, message: RegExp, computer?: typeof home][] = [
    [() => rmSync(props), /its password file is missing; restore .*upload\.properties/],
    [() => writeFileSync(props, "storeFile=upload.p12\n"), /has no password line/],
    [() => writeFileSync(file, key.subarray(0, 900)), /does not open with its password/],
    [() => {}, /encrypted by another Windows account or computer/, newComputer()],
  ];
  for (const [damage, message, computer] of damages) {
    damage();
    // Rows without a computer pass undefined, which selects the default `home`.
    await expect(keyFor(dir, [null], computer)).rejects.toThrow(message);
    // Both files are put back after each row, so that the damages don't add up.
    writeFileSync(file, key);
    writeFileSync(props, sealed);
  }
  rmSync(props);
  expect(await keyFor(dir, ["copy"])).toMatchObject({ sha256, asked: ["unreadable, copy"] });
});

test("a key with a plain-text password needs one confirmation, and its password is then encrypted", async () => {
  const { password, sha256 } = await keyFor(dir);
  // The old format, with the password in readable form. readKeyPassword reports it as `plain`.
  const plain = `storeFile=upload.p12\nkeyAlias=upload\nstorePassword=${password}\nkeyPassword=${password}\n`;
  writeFileSync(props, plain);
  const elsewhere = newComputer();
  await expect(keyFor(dir, [null], elsewhere)).rejects.toThrow("Everybody who has this folder");
  // Declining must leave the file as it was; encryption comes only after consent.
  expect(readFileSync(props, "utf8")).toBe(plain);
  expect(await keyFor(dir, ["use"], elsewhere)).toMatchObject({ sha256, migrated: true, asked: ["plain"] });
  expect(readFileSync(props, "utf8")).not.toContain(password);
  expect(await keyFor(dir, [], elsewhere)).toMatchObject({ sha256, password, migrated: false });

  // A template may contain its author's key in Git.
  writeFileSync(props, plain);
  git("init", "-q");
  // `-f` is needed because the key folder's own `.gitignore` excludes everything in it.
  git("add", "-f", ".velmo/keys");
  const stranger = newComputer();
  const own = await keyFor(dir, ["new"], stranger);
  // The password is in plain text here too, but the question is about the key being tracked by
  // Git.
  expect(own).toMatchObject({ created: true, asked: ["tracked"] });
  expect(own.sha256).not.toBe(sha256);
});

test("without a secret store, creates no key and doesn't prompt to replace one", async () => {
  // Keeps the copies of `home` and takes away only the secret store.
  const locked = { ...home, secrets: null };
  await expect(keyFor(dir, [], locked)).rejects.toThrow("Unlock or set up a keyring");
  expect(existsSync(file) || existsSync(props)).toBe(false);
  await keyFor(dir);
  // No answers are supplied, so a prompt would fail with a different message than the one expected
  // here.
  await expect(keyFor(dir, [], locked)).rejects.toThrow("this computer has no secret store to read it with");
});

test("a backup opens only with its passphrase, and manipulated backups are rejected", async () => {
  const { sha256 } = await keyFor(dir);
  const backup = join(dir, "kept/backup.velmokey");
  await expect(exportKey(dir, backup, "short", home)).rejects.toThrow("at least 8 characters");
  await exportKey(dir, backup, "Schlüssel für Ünal", home);
  const text = readFileSync(backup, "utf8");
  const elsewhere = newComputer();
  // The backup was made with composed letters; NFD splits `ü` into `u` and a combining mark. The
  // import has to treat both spellings as the same passphrase.
  const opened = (project: string, content = text, passphrase = "Schlüssel für Ünal".normalize("NFD")) => {
    // Each attempt overwrites the same backup file, so no change carries over to the next one.
    writeFileSync(backup, content);
    return importKey(project, backup, passphrase, elsewhere);
  };

  const wrong = "Wrong passphrase, or the file was changed.";
  const stored = JSON.parse(text);
  const changed = (more: object) => JSON.stringify({ ...stored, ...more });
  // Changes to the encrypted parts give the same message as a wrong passphrase. The shortened tag
  // keeps 16 base64 characters, which is 12 bytes. An unknown version or a file that isn't JSON is
  // refused as no backup at all.
  const refused: [content: string, message: string][] = [
    [changed({ data: stored.data.slice(0, -1) }), wrong],
    [changed({ iv: Buffer.alloc(12).toString("base64") }), wrong],
    [changed({ tag: stored.tag.slice(0, 16) }), wrong],
    [changed({ kdf: { ...stored.kdf, N: 2 ** 24 } }), wrong],
    [changed({ version: 2 }), "That file is not an exported Velmo upload key."],
    ["not JSON", "That file is not an exported Velmo upload key."],
  ];
  const target = newProject();
  for (const [content, message] of refused) await expect(opened(target, content)).rejects.toThrow(message);
  await expect(opened(target, text, "Schlüssel")).rejects.toThrow(wrong);
  // The refused imports must not leave even an empty key folder behind.
  expect(existsSync(join(target, ".velmo"))).toBe(false);

  expect(await opened(target)).toMatchObject({ imported: true, same: false });
  expect(await keyFor(target, [], elsewhere)).toMatchObject({ sha256 });
  // Importing the key that is already there changes nothing: `same` is true and `imported` is
  // false.
  expect(await opened(target)).toMatchObject({ imported: false, same: true });
  // Restoring also repairs a missing password file.
  rmSync(keyPaths(target).props);
  // The key is the same, but `imported` is true because the password file had to be written again.
  expect(await opened(target)).toMatchObject({ imported: true, same: true });
  expect(await keyFor(target, [], elsewhere)).toMatchObject({ sha256 });

  // Without Java, the key can't be checked, but it can be backed up.
  const withoutJava = join(dir, "kept/without-java.velmokey");
  // With this PATH, keytool can't be found, which `run` reports as MissingTool.
  await exportKey(dir, withoutJava, "passphrase", { ...home, env: { PATH: "/nowhere" } });
  expect(await importKey(newProject(), withoutJava, "passphrase", elsewhere)).toMatchObject({ imported: true });

  // If the project's key is damaged, the backup uses this computer's copy.
  writeFileSync(file, readFileSync(file).subarray(0, 900));
  const second = join(dir, "kept/second.velmokey");
  const third = newProject();
  // The damage has to be noticed with keytool and also without it. The second round finds a key in
  // `third` already, hence `overwrite`.
  for (const env of [home.env, { PATH: "/nowhere" }]) {
    await exportKey(dir, second, "passphrase", { ...home, env });
    await importKey(third, second, "passphrase", { ...home, overwrite: true });
    expect(await keyFor(third, [])).toMatchObject({ sha256 });
  }
  // Only `read` is replaced. The other methods keep working after the spread because they use
  // variables of createKeyCopies and not `this`.
  const broken = { ...home.copies, read: async () => null };
  const none = join(dir, "kept/none.velmokey");
  await expect(exportKey(dir, none, "passphrase", { ...home, copies: broken })).rejects.toThrow("Nothing was backed up.");
  // A refused export must not leave a file that looks like a backup.
  expect(existsSync(none)).toBe(false);
  // This copy returns the cut key file with a made-up password. The export goes through, so the
  // import has to detect the damage.
  const dead = { ...home.copies, read: async () => ({ p12: readFileSync(file), password: "secret" }) };
  await exportKey(dir, second, "passphrase", { ...home, copies: dead });
  await expect(importKey(third, second, "passphrase", home)).rejects.toThrow("The key in this backup is damaged.");

  const other = newProject();
  const before = await keyFor(other, [], elsewhere);
  await expect(opened(other)).rejects.toThrow("already has a different upload key");
  // The refused import must leave the project's own key in place and usable.
  expect(await keyFor(other, [], elsewhere)).toMatchObject({ sha256: before.sha256 });
});
