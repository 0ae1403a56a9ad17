import { elementOfRef } from './_refs'

/** Brings the element's centre to the middle of what scrolls it. */
export default function clickScroll({ ref }: { ref: string }) {
  elementOfRef(ref)?.scrollIntoView({ behavior: 'instant', block: 'center' })
}
