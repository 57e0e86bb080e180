const HIDDEN = new Set<string | symbol>(["SSH_AUTH_SOCK", "SSH_AGENT_PID", "NoDefaultCurrentDirectoryInExePath"]);

/**
 * The shell's environment for programs that the agent or a project starts: as it is at each use, so that a toolchain
 * installed meanwhile is on its path, and without the way to the person's SSH keys. Started by npm, Velmo's own settings for
 * installs would else hold for every project, and so would the rule by which it finds its own programs on Windows.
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
