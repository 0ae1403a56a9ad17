import { cloneElement, type ReactElement, type ReactNode } from 'react'

/** Returns the caller's `render` element with the content inside, unless it already has children. */
export const withContent = (render: ReactElement, content: ReactNode) =>
  cloneElement(render, undefined, content ?? (render.props as { children?: ReactNode }).children)
