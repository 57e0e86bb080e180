declare namespace NodeJS {
  interface Process {
    /** Only a packaged Electron application has one. */
    readonly resourcesPath?: string;
  }
}
