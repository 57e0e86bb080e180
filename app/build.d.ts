/** File name of the preload script next to the main process's modules. The build defines it, because each host has its own script. */
declare const PRELOAD_FILE: string;
/** Client id of this build's GitHub app; empty if the build has none. */
declare const GITHUB_CLIENT_ID: string;

/** A file's text, which the build includes in the program. */
declare module "*?raw" {
  const text: string;
  export default text;
}
