const SSH_AGENT = new Set<string | symbol>(["SSH_AUTH_SOCK", "SSH_AGENT_PID"]);

/**
 * The shell's environment for programs that the agent or a project starts: as it is at each use, so that a toolchain
 * installed meanwhile is on its path, and without the way to the person's SSH keys.
 */
export function envWithoutSshAgent(env = process.env): NodeJS.ProcessEnv {
  return new Proxy(env, {
    get: (target, name) => (SSH_AGENT.has(name) ? undefined : Reflect.get(target, name)),
    has: (target, name) => !SSH_AGENT.has(name) && Reflect.has(target, name),
    ownKeys: (target) => Reflect.ownKeys(target).filter((name) => !SSH_AGENT.has(name)),
    getOwnPropertyDescriptor: (target, name) =>
      SSH_AGENT.has(name) ? undefined : Reflect.getOwnPropertyDescriptor(target, name),
  });
}
