import { cloneElement, type ReactElement, type ReactNode } from 'react'

/** The element that a caller wants drawn (`render`), with the content in it unless it brings its own. */
export const withContent = (render: ReactElement, content: ReactNode) =>
  cloneElement(render, undefined, content ?? (render.props as { children?: ReactNode }).children)
