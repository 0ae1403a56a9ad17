import { hasPasswordField } from './_login-signs'

/** A frame inside the page. The snapshot does not include its elements. */
export interface PageFrame {
  /** The address without its parameters. */
  url: string
  hasPasswordField: boolean
}

/** Describes the frame that it runs in. Frames for tracking are too small to be seen, and give null. */
export default function describeFrame(): PageFrame | null {
  if (innerWidth < 50 || innerHeight < 20) return null
  return { url: location.href.replace(/[?#].*/, ''), hasPasswordField: hasPasswordField() }
}
