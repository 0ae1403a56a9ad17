import { elementOfRef } from './_refs'

/** Scrolls the element to the centre of its scroll container. */
export default function clickScroll({ ref }: { ref: string }) {
  elementOfRef(ref)?.scrollIntoView({ behavior: 'instant', block: 'center' })
}
