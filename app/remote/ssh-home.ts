import { homedir } from "node:os";
import { join } from "node:path";

/** The person's own SSH folder. */
export const sshDir = (home = homedir()) => join(home, ".ssh");
