import { Component, type CSSProperties, type ErrorInfo, type ReactNode } from 'react'
import { APP_NAME } from '../../common/settings'
import { sliceText } from '../../common/slice-text'
import { desktopAPI, isDesktopMode } from '../bridge'
import { getFriendlyErrorMessage } from '../requests/error-texts'
import { tracker } from '../usage/tracker'

interface State {
  hasError: boolean
  error?: unknown
}

/** Shows a fallback page when any descendant fails to render. */
export class GlobalErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = { hasError: false }

  static getDerivedStateFromError = (error: unknown): State => ({ hasError: true, error })

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo) {
    console.error('[GlobalErrorBoundary] Render error:', error, componentStack)
    tracker.track('err_ui_render_error', {
      boundary_name: 'GlobalErrorBoundary',
      component_stack: componentStack?.slice(0, 500),
      error_name: error?.name,
      error_message: error?.message,
      error_stack: sliceText(error?.stack ?? '', 0, 1000),
    })
  }

  override render() {
    return this.state.hasError ? <Fallback error={this.state.error} /> : this.props.children
  }
}

async function reload() {
  if (!isDesktopMode() || (await desktopAPI.app.reloadWindow()).error) location.reload()
}

// The fallback page uses inline styles, because the style sheet may be what failed.
const button: CSSProperties = {
  height: 36,
  padding: '0 16px',
  borderRadius: 8,
  border: '1px solid #b5221b',
  font: 'inherit',
}

const Fallback = ({ error }: { error: unknown }) => (
  <div
    role="alert"
    style={{
      position: 'fixed',
      inset: 0,
      display: 'flex',
      flexDirection: 'column',
      alignItems: 'center',
      justifyContent: 'center',
      gap: 16,
      padding: 24,
      background: '#fdecea',
      color: '#15202b',
      font: '14px/22px "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", system-ui, sans-serif',
      textAlign: 'center',
    }}
  >
    <h1 style={{ margin: 0, fontSize: 20, lineHeight: '28px', fontWeight: 600 }}>应用遇到错误</h1>
    <p style={{ margin: 0 }}>{APP_NAME} 渲染层发生异常。请尝试重新加载，或重启应用以恢复。</p>
    {error !== undefined && (
      <pre
        style={{
          margin: 0,
          maxWidth: 640,
          maxHeight: 240,
          overflow: 'auto',
          padding: '8px 12px',
          borderRadius: 8,
          background: '#ffffff',
          font: 'inherit',
          whiteSpace: 'pre-wrap',
        }}
      >
        {getFriendlyErrorMessage(error)}
      </pre>
    )}
    <div style={{ display: 'flex', gap: 8 }}>
      <button type="button" style={{ ...button, background: '#b5221b', color: '#ffffff' }} onClick={reload}>
        重新加载
      </button>
      <button
        type="button"
        style={{ ...button, background: 'none', color: '#b5221b' }}
        onClick={() => desktopAPI.app.relaunch()}
      >
        重启应用
      </button>
    </div>
  </div>
)
