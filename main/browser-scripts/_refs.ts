import { findElement } from './_components'

/** Each snapshot numbers its elements in this attribute: "1", "2", … in document order. */
export const REF_ATTRIBUTE = 'data-velmora-ref'

export const elementOfRef = (ref: string) => findElement(`[${REF_ATTRIBUTE}="${ref}"]`)
