import { Component, type ErrorInfo, type ReactNode } from 'react'
import { ErrorState } from '../kit/placeholders'
import { FetchWebviewLayer } from './fetch-webview-layer'
import { WebviewLayer } from './webview-layer'

/** The workspace's web views. They are mounted once next to the panes, regardless of what the panes show. */
export const WebviewLayers = () => (
  <WebviewLayerErrorBoundary>
    <WebviewLayer />
    <FetchWebviewLayer />
  </WebviewLayerErrorBoundary>
)

/** Keeps the panes working if the embedded page's layer fails to render. */
class WebviewLayerErrorBoundary extends Component<{ children: ReactNode }, { error?: unknown }> {
  override state: { error?: unknown } = {}

  static getDerivedStateFromError = (error: unknown) => ({ error: error ?? new Error() })

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('[WebviewLayerErrorBoundary] render error:', error, componentStack)
  }

  override render() {
    const { error } = this.state
    if (error === undefined) return this.props.children
    return (
      <ErrorState
        className="fixed inset-0 z-0"
        title="浏览器视图异常"
        hint={(error instanceof Error && error.message) || '渲染时发生未知错误'}
        onRetry={() => location.reload()}
      />
    )
  }
}
