/** A file taken as text when the shell is bundled. */
declare module "*?raw" {
  const text: string;
  export default text;
}
