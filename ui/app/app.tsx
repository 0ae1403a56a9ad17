import { useQuery, useQueryClient } from '@tanstack/react-query'
import { lazy, Suspense, useEffect } from 'react'
import { HashRouter, Navigate, Outlet, Route, Routes } from 'react-router'
import { Waiting } from '../kit/placeholders'
import { UnfinishedPostsGuard } from '../publishing/accounts/unfinished-posts-guard'
import { AuthProvider, useAuth } from '../sign-in/auth-provider'
import { NavigateToBrand } from '../start/navigate-to-brand'
import { WorkspacePage } from '../start/workspace-page'
import { text } from '../texts'
import { UnsentInputContext, unsentInputOf } from '../unsent-input'
import { tracker } from '../usage/tracker'
import { UnsavedFilesGuard } from '../viewers/editing/unsaved-files-guard'
import { watchDiskSpace } from './disk-space-notices'
import { watchKeyChanges } from './key-changes'
import { useMediaDeliveryNotification } from './media-delivery-notices'
import { watchUpdates } from './update-checks'

const t = text('common')

const LoginPage = lazy(async () => ({ default: (await import('../sign-in/login-page')).LoginPage }))

export function App() {
  const client = useQueryClient()
  useEffect(() => tracker.track('sys_app_startup'), [])
  useEffect(() => void WorkspacePage.loadAhead().catch(() => {}), [])
  useEffect(watchDiskSpace, [])
  useEffect(watchUpdates, [])
  useEffect(() => watchKeyChanges(client), [client])
  useMediaDeliveryNotification()
  return (
    // As a transition, the workspace would be rendered twice, because its stores change meanwhile.
    <HashRouter useTransitions={false}>
      <AuthProvider>
        <Suspense fallback={<Waiting text={t('loading')} />}>
          <Routes>
            <Route path="/login" element={<LoginPage />} />
            <Route element={<ProtectedRoute />}>
              <Route path="/" element={<NavigateToBrand />} />
              <Route path="/brand/:brandId" element={<WorkspacePage />} />
            </Route>
          </Routes>
        </Suspense>
        <UnfinishedPostsGuard />
        <UnsavedFilesGuard />
      </AuthProvider>
    </HashRouter>
  )
}

/** Renders its routes only for signed-in users and redirects others to the login page. */
function ProtectedRoute() {
  const { user, loading } = useAuth()
  // Forms and the composer open with it.
  const { isLoading } = useQuery({
    queryKey: ['unsent-input', user?.id],
    queryFn: () =>
      unsentInputOf(user!.id)
        .load()
        .then(() => true),
    enabled: !!user,
    staleTime: Infinity,
  })
  if (loading || isLoading) return <Waiting />
  if (!user) return <Navigate to="/login" replace />
  return (
    <UnsentInputContext value={unsentInputOf(user.id)}>
      <Outlet />
    </UnsentInputContext>
  )
}
