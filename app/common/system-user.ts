/** What the operating system calls the owner of its secret store, for messages. */
export const SYSTEM_USER = process.platform === "win32" ? "Windows user" : "user";
