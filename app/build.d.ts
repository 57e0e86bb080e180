/** The bridge script's file beside the shell's modules; the build names it, since each host has its own. */
declare const PRELOAD_FILE: string;
