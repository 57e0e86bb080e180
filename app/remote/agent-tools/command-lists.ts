/**
 * Deny list and ask list of commands, for servers with "ask before changes" on. They override all other rules. `*` matches any text, `?`
 * one character; " *" at the end also matches the command without arguments.
 */

const lines = (text: string): string[] =>
  text
    .trim()
    .split(/\s*\n\s*|\s*, /)
    .filter(Boolean);

/** Commands that run code from the project. */
const RUNS_CODE = lines(`
  npm test *, npm run *, npm start *, npm ls *, npm install, npm ci, npm i
  pnpm test *, pnpm run *, pnpm build *, pnpm dev *, pnpm lint *, pnpm install, pnpm i
  yarn, yarn test *, yarn run *, yarn build *, yarn dev *, yarn install
  npx tsc *, npx vite *, npx next *, npx eslint *, npx prettier *, npx jest *, npx vitest *, npx playwright test *
  node *, tsc *, vite *, next *, eslint *, prettier *, jest *, vitest *, python *, python3 *, pytest *
  go build *, go test *, go vet *, go run *, cargo build *, cargo test *, cargo check *, cargo run *
  make *, flutter build *, flutter test *, ./gradlew *, gradle *
`);

/**
 * `?*` needs at least one character: `npm install ?*` matches `npm install zod` but not a bare
 * `npm install`, which `RUNS_CODE` covers with another reason. A star directly after a word also
 * matches longer words, so `firebase deploy*` includes `firebase deploy:x`. Entries are split at a
 * comma followed by a space, so no pattern can contain that pair.
 */
const ASK = lines(`
  find *-delete*, find *-exec*, find *-ok*, find *-fprint*, find *-fls*
  node -e*, node --eval*, node -p*, node --print*, python -c*, python3 -c*
  npm install ?*, npm i ?*, npm add *, pnpm add *, pnpm install ?*, pnpm i ?*, yarn add *, yarn install ?*
  rg *--pre*, sort *--compress-program*, sort *-o*, sort *--output*, tree *-o*, git *--output*, jq *env*, jq *ENV*
  curl *, wget *, nc *, ncat *, netcat *, telnet *, ftp *, socat *
  Invoke-WebRequest *, iwr *, Invoke-RestMethod *, irm *
  rsync *, ssh-add *, ssh-keygen *, ssh-keyscan *, ssh-agent *
  gh *, git push *, git pull *, git fetch *, git clone *, git remote *, git submodule *, git -C *, git -c *
  vercel *, netlify *, firebase deploy*, fly *, flyctl *, wrangler deploy*, wrangler publish*, wrangler pages deploy*
  railway *, heroku *, render *, kubectl *, helm *, terraform apply*, terraform destroy*, pulumi up*, pulumi destroy*
  aws *, gcloud *, az *, doctl *, eb deploy*, serverless deploy*, sls deploy*, docker push*
  npm publish*, pnpm publish*, yarn publish*, cargo publish*, twine upload*, gh release*
  npm run deploy*, npm run release*, npm run publish*, pnpm deploy*, pnpm run deploy*, pnpm run release*, pnpm run publish*
  yarn deploy*, yarn run deploy*, yarn release*, yarn run release*, make deploy*, make release*, make publish*
`);

/**
 * Patterns without a star at the end must match up to the last character. `rm -* /` matches `rm
 * -rf /` and `rm -rf build /`, but not `rm -rf /tmp/x`. `rsync *:*` needs a colon, so `rsync -a a/
 * web:b/` is listed here, while a copy between two local folders matches only `rsync *` in `ASK`.
 */
const NEVER = lines(`
  ssh, ssh *, scp *, sftp *, ssh-copy-id *, rsync *:*, sshpass *, autossh *, mosh *
  sudo *, su, su *, doas *, pkexec *, runas *
  mkfs*, dd *of=/dev/*, diskutil erase*, diskutil partitionDisk*, diskpart*, format ?:*
  shutdown*, reboot*, halt, poweroff, Stop-Computer*, Restart-Computer*
  rm -* /, rm -* ~, rm -* ~/, rm -* $HOME, rm -* $HOME/
`);

type Listed = { pattern: string; reason: string };
const because = (patterns: string[], reason: string): Listed[] => patterns.map((pattern) => ({ pattern, reason }));

/**
 * `git push *` is also in `ASK`, so the two exported lists overlap: a push is refused, with this
 * reason, only where this list takes precedence over `ASKED`.
 */
export const DENIED: readonly Listed[] = [
  ...because(NEVER, "Velmo Code may never run this."),
  ...because(["git push *"], "Velmo Code pushes only with its git tool, which checks the branch and asks you."),
];
/**
 * Some commands match several entries with different reasons. `npm run deploy` matches `npm run
 * deploy*` from `ASK` and `npm run *` from `RUNS_CODE`, so code that takes the first match gives
 * the general reason.
 */
export const ASKED: readonly Listed[] = [
  ...because(ASK, "It matches a rule that always asks."),
  ...because(
    RUNS_CODE,
    "It runs code from the project, which Velmo Code can have written. On a server that code can do anything the account can, pushing to GitHub included, so Velmo asks every time: look at what was changed first.",
  ),
  ...because(
    ["git commit *"],
    "A commit typed as a command runs the repository’s hooks and skips Velmo’s secret check (the git tool’s commit does neither).",
  ),
];
