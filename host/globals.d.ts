declare namespace NodeJS {
  interface Process {
    /** Only a packaged Electron application has one. */
    readonly resourcesPath?: string;
  }
}

/** A font as a `data:` address. */
declare module "*.woff2?inline" {
  const address: string;
  export default address;
}
