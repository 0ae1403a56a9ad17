import { lazy, type ReactNode, Suspense, useEffect } from 'react'
import { HashRouter, Navigate, Route, Routes } from 'react-router'
import { Waiting } from '../kit/placeholders'
import { AuthProvider, useAuth } from '../sign-in/auth-provider'
import { text } from '../texts'
import { tracker } from '../usage/tracker'

const t = text('common')

const LoginPage = lazy(async () => ({ default: (await import('../sign-in/login-page')).LoginPage }))

export function App() {
  useEffect(() => tracker.track('sys_app_startup'), [])
  return (
    <HashRouter>
      <AuthProvider>
        <Suspense fallback={<Waiting text={t('loading')} />}>
          <Routes>
            <Route path="/login" element={<LoginPage />} />
            <Route
              path="/"
              element={
                <ProtectedRoute>
                  <Waiting text={t('loading')} />
                </ProtectedRoute>
              }
            />
          </Routes>
        </Suspense>
      </AuthProvider>
    </HashRouter>
  )
}

/** Only for signed-in users; the others go to the login page. */
function ProtectedRoute({ children }: { children: ReactNode }) {
  const { user, loading } = useAuth()
  if (loading) return <Waiting />
  return user ? children : <Navigate to="/login" replace />
}
