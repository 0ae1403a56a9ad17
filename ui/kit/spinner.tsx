import { LoaderCircle } from 'lucide-react'

/**
 * Rotates a wrapper instead of the icon. On a scaled display the engine animates an SVG element on the page's own
 * thread, which then renders 60 frames a second. `className` sets the icon's size and color.
 */
export const Spinner = ({ className }: { className?: string }) => (
  <span data-slot="spinner" aria-hidden className="block size-fit shrink-0 animate-spin">
    <LoaderCircle className={className} />
  </span>
)
