// Comes first, so that the service is asked before the page is drawn.
import './sign-in/ask-early'
import { QueryClientProvider } from '@tanstack/react-query'
import { StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { createQueryClient } from './requests/query-client'
import './styles.css'
import { App } from './app/app'
import { copyWithoutStyles } from './app/copied-text'
import { keepDoubleClicksOnOneControl } from './app/double-clicks'
import { GlobalErrorBoundary } from './app/global-error-boundary'
import { actOncePerHeldKey } from './app/held-keys'
import { setupGlobalRoutingGuard } from './app/link-guard'
import { keepSelectAllInFields } from './app/select-all'
import { applyStoredTheme, ThemeProvider, ToasterWithTheme } from './app/theme'
import { captureWindowErrors } from './app/window-errors'
import { TooltipProvider } from './kit/tooltip'

applyStoredTheme()
setupGlobalRoutingGuard()
keepSelectAllInFields()
keepDoubleClicksOnOneControl()
actOncePerHeldKey()
copyWithoutStyles()
captureWindowErrors()

createRoot(document.getElementById('root')!).render(
  <StrictMode>
    <GlobalErrorBoundary>
      <ThemeProvider>
        <TooltipProvider>
          <QueryClientProvider client={createQueryClient()}>
            <App />
          </QueryClientProvider>
        </TooltipProvider>
        <ToasterWithTheme />
      </ThemeProvider>
    </GlobalErrorBoundary>
  </StrictMode>,
)
