/** The bridge script's file beside the shell's modules; the build names it, since each host has its own. */
declare const PRELOAD_FILE: string;
/** By what GitHub knows the application of this build; empty where the build has none. */
declare const GITHUB_CLIENT_ID: string;

/** A file's text, taken into the program by the build. */
declare module "*?raw" {
  const text: string;
  export default text;
}
