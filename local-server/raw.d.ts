/** A file's text, taken into the program by the build. */
declare module "*?raw" {
  const text: string;
  export default text;
}

/** A picture as an address that holds all of it. */
declare module "*?inline" {
  const address: string;
  export default address;
}
