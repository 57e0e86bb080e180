/** The content of a file as text, inlined by the build. */
declare module "*?raw" {
  const text: string;
  export default text;
}

/** An image as a `data:` URL. */
declare module "*?inline" {
  const address: string;
  export default address;
}
