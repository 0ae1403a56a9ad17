/** A module for pages, bundled to one statement that runs in a page's global scope. */
declare module '*?page-script' {
  const text: string
  export default text
}
