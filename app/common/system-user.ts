/** Whom this computer's own store of secrets belongs to, as the system calls them. */
export const SYSTEM_USER = process.platform === "win32" ? "Windows user" : "user";
