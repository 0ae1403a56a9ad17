/** Returns the address of a file that scripts/editor-assets.mjs puts beside the pages. */
export const editorAssetUrl = (path: string) => new URL(`editors/${path}`, document.baseURI).href
