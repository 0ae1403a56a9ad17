// @vitest-environment jsdom
import { act, cleanup, renderHook } from '@testing-library/react'
import { MemoryRouter } from 'react-router'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { readKnowledgePath } from '../common/knowledge-path'
import { fakeMain } from './testing-bridge'
import { findLeaks } from './testing-leaks'
import { renderScreen } from './testing-screen'

vi.stubGlobal('matchMedia', () => ({ matches: false, addEventListener() {}, removeEventListener() {} }))
vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Failed to fetch')))
vi.mock('../common/sign-in-backdrop', () => ({ drawBackdrop() {} })) // jsdom has no layout.

const { watchDiskSpace } = await import('./app/disk-space-notices')
const { watchKeyChanges } = await import('./app/key-changes')
const { useMediaDeliveryNotification } = await import('./app/media-delivery-notices')
const { ThemeProvider } = await import('./app/theme')
const { watchUpdates } = await import('./app/update-checks')
const { BrowserTab } = await import('./browser/browser-tab')
const { TakeoverDialog } = await import('./browser/takeover-dialog')
const { useBrowserStatus } = await import('./browser/use-browser-status')
const { WebviewLayers } = await import('./browser/webview-layers')
const { ChatArea } = await import('./chat/chat-area')
const { KnowledgeBaseManager } = await import('./knowledge/knowledge-base-manager')
const { KnowledgeSearchPanel } = await import('./knowledge/search/knowledge-search-panel')
const { PublishDialog } = await import('./publishing/accounts/publish-dialog')
const { MediaSelectionWorkbenchModal } = await import('./publishing/media/workbench/workbench')
const { PublishFlowCoordinator } = await import('./publishing/publish-flow-coordinator')
const { PublishRecordList } = await import('./publishing/records/publish-record-list')
const { createQueryClient } = await import('./requests/query-client')
const { SettingsDialog } = await import('./settings/settings-dialog')
const { AuthProvider } = await import('./sign-in/auth-provider')
const { LoginPage } = await import('./sign-in/login-page')
const { NoBrandView } = await import('./start/no-brand-view')
const { PaneLayout } = await import('./workspace/panes/pane-layout')
const { TabBar } = await import('./workspace/right-panel/tab-bar')
const { OnboardingGuide } = await import('./workspace/tour/onboarding-guide')

beforeEach(() => {
  vi.useFakeTimers()
  fakeMain.handle({
    'auth:getSignedInAccount': () => null,
    'auth:getAccessToken': () => null,
    'browser:getOccupancy': () => null,
    'browser:getStatus': () => ({ state: 'idle' }) as never,
    'cron:getRunPhase': () => ({ phase: 'queuing' }),
    'knowledge:getTree': () => [],
    'platforms:listTrackable': () => [],
    'powersave:getEnabled': () => ({ enabled: false }),
    'search:progress': () => [],
    'system:getDiskSpaceStatus': () => [],
    'updates:getStatus': () => ({ status: 'downloaded' }),
  })
})
afterEach(() => void vi.useRealTimers())

const nothing = () => {}
const question = { id: 'q', type: 'human', content: '问题' } as const
const article = { brandId: 'b', docId: 'd', filePath: 'a.md', articleTitle: '', articleContent: '' }
const dialog = { open: true, onClose: nothing }
const signedOut = (screen: React.ReactNode) => (
  <MemoryRouter>
    <AuthProvider>{screen}</AuthProvider>
  </MemoryRouter>
)

test.each(
  Object.entries({
    'the conversation': (
      <ChatArea activeChatId="t" title="" messages={[question]} isSending isScheduled onSend={nothing} />
    ),
    'the browser tab': <BrowserTab brandId="b" />,
    'the embedded pages': <WebviewLayers />,
    'the request to take over': <TakeoverDialog />,
    'the panes': <PaneLayout left="" chat="" right="" isLeftOpen onCollapseLeft={nothing} />,
    'the tabs': <TabBar onCollapse={nothing} />,
    'the tour': <OnboardingGuide enabled onExpandLeftNav={nothing} />,
    'the knowledge tab': <KnowledgeBaseManager brandId="b" />,
    'the search in the knowledge base': <KnowledgeSearchPanel brandId="b" onBack={nothing} />,
    'the publish flow': <PublishFlowCoordinator brandId="b" />,
    'the list of published articles': <PublishRecordList brandId="b" showSearch />,
    'the accounts to publish on': (
      <PublishDialog {...dialog} knowledgeFile={{ brandId: 'b', filePath: readKnowledgePath('a.md') }} />
    ),
    'the media workbench': (
      <MediaSelectionWorkbenchModal {...dialog} {...article} onProceedToCheckout={nothing} />
    ),
    'the login page': signedOut(<LoginPage />),
    'the first brand': signedOut(<NoBrandView offer="new-brand" onBrandCreated={nothing} />),
    'the settings': signedOut(
      <ThemeProvider>
        <SettingsDialog initialMenu="general" onClose={nothing} />
      </ThemeProvider>,
    ),
  }),
)('%s leaves nothing running', async (_, screen) => {
  async function visit() {
    renderScreen(screen)
    await act(() => vi.advanceTimersByTimeAsync(1000))
    cleanup()
    await vi.advanceTimersByTimeAsync(600_000)
  }
  expect(await findLeaks(visit)).toEqual([])
})

test.each(
  Object.entries({
    watchDiskSpace,
    watchUpdates,
    watchKeyChanges: () => watchKeyChanges(createQueryClient()),
    useBrowserStatus: () => renderHook(useBrowserStatus).unmount,
    useMediaDeliveryNotification: () => renderHook(useMediaDeliveryNotification).unmount,
  }),
)('%s stops watching', async (_, watch) => {
  async function visit() {
    const stop = watch()!
    await vi.advanceTimersByTimeAsync(1000)
    stop()
  }
  expect(await findLeaks(visit)).toEqual([])
})
