const HIDDEN = new Set<string | symbol>(["SSH_AUTH_SOCK", "SSH_AGENT_PID", "NoDefaultCurrentDirectoryInExePath", "NODE_ENV"]);

/**
 * Environment variables for programs started by the agent or a project. A live view of `process.env`, so that newly installed toolchains
 * are in PATH. Hides the SSH agent, which would give access to the person's keys. Also hides settings that only apply to Velmo itself:
 * npm's `ignore-scripts`, `NODE_ENV`, which would keep npm from installing devDependencies, and the search rule for programs on Windows.
 */
export function envForPrograms(env = process.env): NodeJS.ProcessEnv {
  const isHidden = (name: string | symbol) =>
    HIDDEN.has(name) || (name === "npm_config_ignore_scripts" && "npm_lifecycle_event" in env);
  return new Proxy(env, {
    get: (target, name) => (isHidden(name) ? undefined : Reflect.get(target, name)),
    has: (target, name) => !isHidden(name) && Reflect.has(target, name),
    ownKeys: (target) => Reflect.ownKeys(target).filter((name) => !isHidden(name)),
    getOwnPropertyDescriptor: (target, name) => (isHidden(name) ? undefined : Reflect.getOwnPropertyDescriptor(target, name)),
  });
}
