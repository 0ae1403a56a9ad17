import { Component, type ReactNode } from 'react'
import { ViewFailure } from './view-failure'

/** Keeps the pane working when drawing a PDF throws. */
export class PdfErrorBoundary extends Component<{ children: ReactNode }, { error?: Error }> {
  override state: { error?: Error } = {}

  static getDerivedStateFromError = (error: Error) => ({ error })

  override componentDidCatch(error: Error) {
    console.error('PDF rendering error:', error)
  }

  override render() {
    const { error } = this.state
    return error ? (
      <ViewFailure title="PDF 渲染失败" hint={error.message || '未知的渲染错误'} />
    ) : (
      this.props.children
    )
  }
}
