/** Imports a module as a bundled script: a single statement that runs in a page's global scope. */
declare module '*?page-script' {
  const text: string
  export default text
}
